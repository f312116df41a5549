#include "desktop/gtk/theme.h"

#include <cstring>

namespace {

constexpr const char* appearance = "org.freedesktop.appearance";
constexpr const char* color_scheme = "color-scheme";

/// The portal wraps its value twice. 1 stands for dark.
bool says_dark(GVariant* value)
{
    if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
        const OwnedVariant inner(g_variant_get_variant(value));
        return says_dark(inner.get());
    }
    return g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32) && g_variant_get_uint32(value) == 1;
}

}

ThemeSwitch::ThemeSwitch()
{
    // Not started for our sake: a desktop that has the switch runs it already, and the window waits for
    // nothing.
    portal_.reset(g_dbus_proxy_new_for_bus_sync(G_BUS_TYPE_SESSION,
        static_cast<GDBusProxyFlags>(
            G_DBUS_PROXY_FLAGS_DO_NOT_LOAD_PROPERTIES | G_DBUS_PROXY_FLAGS_DO_NOT_AUTO_START),
        nullptr, "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
        "org.freedesktop.portal.Settings", nullptr, nullptr));
    if (!portal_) return;
    g_signal_connect(portal_.get(), "g-signal::SettingChanged",
        callback<[](GDBusProxy*, const char*, const char*, GVariant* values, ThemeSwitch* self) {
            const char* space = nullptr;
            const char* key = nullptr;
            GVariant* value = nullptr;
            g_variant_get(values, "(&s&sv)", &space, &key, &value);
            const OwnedVariant owned(value);
            if (std::strcmp(space, appearance) != 0 || std::strcmp(key, color_scheme) != 0) return;
            self->desktop_is_dark_ = says_dark(value);
            self->apply();
        }>(),
        this);
    g_dbus_proxy_call(
        portal_.get(), "Read", g_variant_new("(ss)", appearance, color_scheme),
        G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr,
        [](GObject* portal, GAsyncResult* result, gpointer data) {
            const OwnedVariant answer(g_dbus_proxy_call_finish(G_DBUS_PROXY(portal), result, nullptr));
            if (!answer) return;
            auto* const self = static_cast<ThemeSwitch*>(data);
            const OwnedVariant value(g_variant_get_child_value(answer.get(), 0));
            self->desktop_is_dark_ = says_dark(value.get());
            self->apply();
        },
        this);
}

void ThemeSwitch::set(Theme theme)
{
    theme_ = theme;
    apply();
}

void ThemeSwitch::apply()
{
    constexpr const char* prefer_dark = "gtk-application-prefer-dark-theme";
    GtkSettings* const settings = gtk_settings_get_default();
    if (theme_ == Theme::system && !desktop_is_dark_) {
        gtk_settings_reset_property(settings, prefer_dark); // the user's own GTK settings
    } else {
        g_object_set(settings, prefer_dark, theme_ != Theme::light, nullptr);
    }
}
