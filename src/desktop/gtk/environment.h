#pragma once

// GTK and WebKit read much of how they work from the environment. What the user has set there stays.

/// Locale and graphics. To be called before GTK starts.
void prepare_environment();

/// The input method. To be called when GTK has a display, and before the first text field.
void choose_input_module();
