#pragma once

#include "desktop/state.h"

// All of these are called on the main thread and return at once.

/// The main window's close box. Hides the window; asks for an exit where no tray icon could bring it back.
void on_window_close(NativeState& native);

/// Ends the program as soon as the page and the user agree.
void request_exit(NativeState& native);

/// The page's answer to "desktop-can-close". Throws InternalError for a foreign caller.
void desktop_close_response(NativeState& native, const PageCall& call);
