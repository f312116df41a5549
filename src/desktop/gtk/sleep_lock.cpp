#include "desktop/gtk/sleep_lock.h"

#include <gio/gunixfdlist.h>
#include <unistd.h>

#include "desktop/gtk/glib.h"

void SleepLock::take(const std::string& program, const std::string& reason)
{
    if (lock_ >= 0) return;
    const Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr));
    if (!bus) return;
    GUnixFDList* files = nullptr;
    const OwnedVariant answer(g_dbus_connection_call_with_unix_fd_list_sync(bus.get(),
        "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "Inhibit",
        g_variant_new("(ssss)", "sleep:idle", program.c_str(), reason.c_str(), "block"),
        G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE, 2000, nullptr, &files, nullptr, nullptr));
    if (!answer || !files) return;
    const Owned<GUnixFDList> owned(files);
    gint32 index = 0;
    g_variant_get(answer.get(), "(h)", &index);
    lock_ = g_unix_fd_list_get(files, index, nullptr);
}

void SleepLock::release()
{
    if (lock_ >= 0) ::close(lock_);
    lock_ = -1;
}
