#include "desktop/gtk/tray.h"

#include <libdbusmenu-glib/menuitem.h>

#include "desktop/gtk/icons.h"

namespace {

constexpr const char* item_path = "/StatusNotifierItem";
constexpr const char* menu_path = "/StatusNotifierMenu";
constexpr const char* watcher_name = "org.kde.StatusNotifierWatcher";

constexpr const char* item_interface = R"xml(<node><interface name="org.kde.StatusNotifierItem">
<property name="Category" type="s" access="read"/><property name="Id" type="s" access="read"/>
<property name="Title" type="s" access="read"/><property name="Status" type="s" access="read"/>
<property name="WindowId" type="u" access="read"/><property name="IconName" type="s" access="read"/>
<property name="IconPixmap" type="a(iiay)" access="read"/><property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
<property name="ItemIsMenu" type="b" access="read"/><property name="Menu" type="o" access="read"/>
<method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
<method name="Scroll"><arg type="i" direction="in"/><arg type="s" direction="in"/></method>
</interface></node>)xml";

/// All sizes of the icon in the protocol's form: width, height, and ARGB pixels in network order.
GVariant* make_pixmaps()
{
    GVariantBuilder list;
    g_variant_builder_init(&list, G_VARIANT_TYPE("a(iiay)"));
    for (const Owned<GdkPixbuf>& icon : load_icons()) {
        const int width = gdk_pixbuf_get_width(icon.get());
        const int height = gdk_pixbuf_get_height(icon.get());
        const int stride = gdk_pixbuf_get_rowstride(icon.get());
        const guint8* const pixels = gdk_pixbuf_read_pixels(icon.get());
        std::string argb;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const guint8* const p = pixels + y * stride + x * 4;
                argb.append({static_cast<char>(p[3]), static_cast<char>(p[0]), static_cast<char>(p[1]),
                    static_cast<char>(p[2])});
            }
        }
        g_variant_builder_add(&list, "(ii@ay)", width, height,
            g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, argb.data(), argb.size(), 1));
    }
    return g_variant_builder_end(&list);
}

}

Tray::Tray(std::string name, std::string id)
    : name_(std::move(name))
    , id_(std::move(id))
{
}

void Tray::open(TraySettings settings)
{
    settings_ = std::move(settings);
    const Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return; // without a session bus there is no panel either

    menu_.reset(dbusmenu_server_new(menu_path));
    const Owned<DbusmenuMenuitem> root(dbusmenu_menuitem_new());
    for (TraySettings::Item& item : settings_.menu) {
        const Owned<DbusmenuMenuitem> entry(dbusmenu_menuitem_new());
        dbusmenu_menuitem_property_set(entry.get(), DBUSMENU_MENUITEM_PROP_LABEL, item.label.c_str());
        g_signal_connect(entry.get(), DBUSMENU_MENUITEM_SIGNAL_ITEM_ACTIVATED,
            callback<[](DbusmenuMenuitem*, guint, TraySettings::Item* chosen) { chosen->on_choice(); }>(),
            &item);
        dbusmenu_menuitem_child_append(root.get(), entry.get());
    }
    dbusmenu_server_set_root(menu_.get(), root.get());

    static const GDBusInterfaceVTable calls{
        [](GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant*,
            GDBusMethodInvocation* invocation, gpointer self) {
            guarded([&] { static_cast<Tray*>(self)->call(method); });
            g_dbus_method_invocation_return_value(invocation, nullptr);
        },
        [](GDBusConnection*, const char*, const char*, const char*, const char* name, GError**,
            gpointer self) { return static_cast<const Tray*>(self)->property(name); },
        nullptr, {}};
    GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(item_interface, nullptr);
    g_dbus_connection_register_object(
        bus.get(), item_path, node->interfaces[0], &calls, this, nullptr, nullptr);
    g_dbus_node_info_unref(node);

    g_bus_watch_name_on_connection(
        bus.get(), watcher_name, G_BUS_NAME_WATCHER_FLAGS_NONE,
        [](GDBusConnection* connection, const char*, const char*, gpointer self) {
            static_cast<Tray*>(self)->watch(connection);
        },
        [](GDBusConnection*, const char*, gpointer self) { static_cast<Tray*>(self)->forget(); }, this,
        nullptr);
}

void Tray::call(const std::string& method)
{
    if (method == "Activate") settings_.on_click();
}

GVariant* Tray::property(const std::string& name) const
{
    if (name == "Category") return g_variant_new_string("ApplicationStatus");
    if (name == "Id" || name == "IconName") return g_variant_new_string(name == "Id" ? id_.c_str() : "");
    if (name == "Title") return g_variant_new_string(name_.c_str());
    if (name == "Status") return g_variant_new_string("Active");
    if (name == "WindowId") return g_variant_new_uint32(0);
    if (name == "IconPixmap") return make_pixmaps();
    if (name == "ToolTip") {
        return g_variant_new("(s@a(iiay)ss)", "", g_variant_new_array(G_VARIANT_TYPE("(iiay)"), nullptr, 0),
            name_.c_str(), "");
    }
    if (name == "ItemIsMenu") return g_variant_new_boolean(FALSE);
    return g_variant_new_object_path(menu_path);
}

/// A panel's watcher has appeared.
void Tray::watch(GDBusConnection* bus)
{
    // The watcher itself is asked nothing here: one that hangs would hold up the window.
    watcher_.reset(g_dbus_proxy_new_sync(bus, G_DBUS_PROXY_FLAGS_DO_NOT_LOAD_PROPERTIES, nullptr,
        watcher_name, "/StatusNotifierWatcher", watcher_name, nullptr, nullptr));
    if (!watcher_) return;
    g_signal_connect(watcher_.get(), "g-signal",
        callback<[](GDBusProxy*, const char*, const char*, GVariant*, Tray* self) { self->update(); }>(),
        this);
    g_dbus_proxy_call(watcher_.get(), "RegisterStatusNotifierItem",
        g_variant_new("(s)", g_dbus_connection_get_unique_name(bus)), G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
        nullptr, nullptr);
    update();
}

void Tray::forget()
{
    watcher_.reset();
    is_shown_ = false;
}

/// Asks the watcher whether a panel is there. Watchers announce it by a signal, not as a changed property.
void Tray::update()
{
    g_dbus_proxy_call(
        watcher_.get(), "org.freedesktop.DBus.Properties.Get",
        g_variant_new("(ss)", watcher_name, "IsStatusNotifierHostRegistered"), G_DBUS_CALL_FLAGS_NONE, -1,
        nullptr,
        [](GObject* watcher, GAsyncResult* result, gpointer data) {
            auto* const self = static_cast<Tray*>(data);
            const OwnedVariant answer(g_dbus_proxy_call_finish(G_DBUS_PROXY(watcher), result, nullptr));
            if (!answer) return;
            GVariant* value = nullptr;
            g_variant_get(answer.get(), "(v)", &value);
            const OwnedVariant owned(value);
            self->is_shown_
                = g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
        },
        this);
}
