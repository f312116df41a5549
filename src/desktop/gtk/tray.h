#pragma once

#include <atomic>

#include <gio/gio.h>
#include <libdbusmenu-glib/server.h>

#include "desktop/gtk/glib.h"
#include "desktop/shell.h"

/// The program's icon in the panel: an object on the session bus after the desktops' common protocol. Panels
/// come and go, so it registers with every one that appears.
class Tray {
public:
    Tray(std::string name, std::string id);

    void open(TraySettings settings);
    /// Whether a panel shows icons now.
    bool is_shown() const { return is_shown_; }

private:
    void call(const std::string& method);
    GVariant* property(const std::string& name) const;
    void watch(GDBusConnection* bus);
    void forget();
    void update();

    std::string name_;
    std::string id_;
    TraySettings settings_;
    Owned<DbusmenuServer> menu_;
    Owned<GDBusProxy> watcher_;
    std::atomic<bool> is_shown_{false};
};
