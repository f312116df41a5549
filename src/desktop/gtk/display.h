#pragma once

/// A logout takes the display away first, and GTK would end the program at that moment. From now on that is
/// like SIGTERM, so that paid answers still arrive.
void outlive_display();
