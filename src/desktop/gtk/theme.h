#pragma once

#include <gio/gio.h>

#include "desktop/gtk/glib.h"
#include "desktop/shell.h"

/// Gives the window and, through the web view, the page the light or the dark theme. "System" follows the
/// dark switch of the desktop, which GTK 3 by itself does not know.
class ThemeSwitch {
public:
    ThemeSwitch();

    void set(Theme theme);

private:
    void apply();

    Theme theme_ = Theme::system;
    bool desktop_is_dark_ = false;
    Owned<GDBusProxy> portal_;
};
