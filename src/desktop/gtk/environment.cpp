#include "desktop/gtk/environment.h"

#include <clocale>
#include <filesystem>
#include <string>

#include <gdk/gdkx.h>
#include <langinfo.h>
#include <unistd.h>

#include "desktop/gtk/glib.h"

namespace {

namespace fs = std::filesystem;

bool may_use_graphics_card()
{
    std::error_code none;
    for (fs::directory_iterator device("/dev/dri", none), end; !none && device != end;
        device.increment(none)) {
        const bool draws = device->path().filename().string().starts_with("renderD");
        if (draws && ::access(device->path().c_str(), R_OK | W_OK) == 0) return true;
    }
    return false;
}

bool has_nvidia_driver()
{
    return ::access("/proc/driver/nvidia", F_OK) == 0 || ::access("/sys/module/nvidia", F_OK) == 0;
}

std::string input_module_of_desktop()
{
    char* name = nullptr;
    g_object_get(gtk_settings_get_default(), "gtk-im-module", &name, nullptr);
    const OwnedText owned(name);
    return name ? name : "";
}

}

void prepare_environment()
{
    // Without it the window's title would be unreadable.
    if (!std::setlocale(LC_ALL, "") || std::string_view(::nl_langinfo(CODESET)) != "UTF-8") {
        g_setenv("LC_ALL", "C.UTF-8", TRUE);
    }
    // WebKit would paint through an imitated card: ten times slower, and it may crash.
    if (!may_use_graphics_card()) g_setenv("WEBKIT_SKIA_ENABLE_CPU_RENDERING", "1", FALSE);
    // With this driver the view may stay blank. With others it would become blank by this.
    if (has_nvidia_driver()) g_setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", FALSE);
}

void choose_input_module()
{
    if (!GDK_IS_X11_DISPLAY(gdk_display_get_default())) return;
    const char* const given = g_getenv("GTK_IM_MODULE");
    const std::string name = given && *given ? given : input_module_of_desktop();
    if (!name.empty() && name != "xim") return;
    // In a Chinese session GTK falls back to "xim", with which the window can freeze at a click into a text
    // field.
    const char* const modifiers = g_getenv("XMODIFIERS");
    const bool prefers_ibus
        = modifiers && std::string_view(modifiers).find("@im=ibus") != std::string_view::npos;
    g_setenv("GTK_IM_MODULE",
        prefers_ibus ? "ibus:fcitx:gtk-im-context-simple" : "fcitx:ibus:gtk-im-context-simple", TRUE);
}
