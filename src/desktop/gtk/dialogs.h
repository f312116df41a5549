#pragma once

#include <functional>
#include <string>

#include <webkit2/webkit2.h>

#include "desktop/gtk/glib.h"

/// A message without buttons, which belongs to `window` when there is one.
GtkWidget* make_message(
    GtkWindow* window, GtkMessageType type, const std::string& title, const std::string& text);

/// Runs `handler` for every response of a GtkDialog or a GtkNativeDialog. It may destroy the dialog.
void on_response(void* dialog, std::function<void(int response)> handler);

/// Shows what a script asks by alert() and its like as a message of the program's own: the view's message
/// would name the page's address. False leaves the question to the view.
bool show_script_dialog(GtkWidget* view, WebKitScriptDialog* question);
