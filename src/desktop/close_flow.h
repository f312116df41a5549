#pragma once

#include <string>

#include "desktop/state.h"

// The program ends only after the page and, while something is unsaved or running, the user have agreed. All
// of these return at once; the questions are asked on a thread of their own.

/// The main window's close box. Hides the window; where no tray icon could bring it back it asks for an exit.
void on_window_close(NativeState& native);

/// Ends the program, or for "restart" and "update" has it followed by itself or by its next version. While
/// the questions of another request are open, this one only adds its reason.
void request_exit(NativeState& native, const std::string& reason = {});

/// The page has made a call: from now on it can be asked. Before its first one it shows nothing.
void note_page(NativeState& native);

/// The page's answer to "desktop-can-close". Throws InternalError for a foreign caller or broken arguments;
/// an answer that nobody waits for is none.
void desktop_close_response(NativeState& native, const PageCall& call);

/// Whether a request is under way or work on disk unfinished. Throws InternalError when that cannot be told.
bool has_running_work(AppState& app);
