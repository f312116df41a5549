#include "desktop/gtk/display.h"

#include <csignal>

#include <gdk/gdkwayland.h>
#include <gdk/gdkx.h>
#include <unistd.h>

namespace {

/// GTK must not go on, so its thread stays here.
[[noreturn]] void end_without_display()
{
    ::kill(::getpid(), SIGTERM);
    while (true) ::pause();
}

gboolean look_for_compositor(GSource*)
{
    wl_display* const display = gdk_wayland_display_get_wl_display(gdk_display_get_default());
    GPollFD connection{.fd = wl_display_get_fd(display), .events = 0, .revents = 0}; // tells its end only
    if (g_poll(&connection, 1, 0) > 0) end_without_display();
    return FALSE;
}

/// GTK leaves when it finds the connection closed, and asks nobody. So this looks each time just before GTK
/// does.
void watch_compositor()
{
    static GSourceFuncs look{
        .prepare = [](GSource* source, gint*) { return look_for_compositor(source); },
        .check = look_for_compositor,
        .dispatch = nullptr, // it is never ready
        .finalize = nullptr,
        .closure_callback = nullptr,
        .closure_marshal = nullptr,
    };
    GSource* const source = g_source_new(&look, sizeof(GSource));
    g_source_set_priority(source, G_PRIORITY_HIGH);
    g_source_attach(source, nullptr);
    g_source_unref(source);
}

}

void outlive_display()
{
    if (GDK_IS_WAYLAND_DISPLAY(gdk_display_get_default()))
        watch_compositor();
    else
        XSetIOErrorHandler([](Display*) -> int { end_without_display(); });
}
