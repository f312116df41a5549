#include "desktop/gtk/proxy.h"

#include <algorithm>

#include "desktop/gtk/glib.h"

namespace {

std::string ask(GProxyResolver* resolver, const std::string& address)
{
    // Several are there to be tried one after the other; "direct" stands for none.
    const OwnedTexts proxies(g_proxy_resolver_lookup(resolver, address.c_str(), nullptr, nullptr));
    const std::string first = proxies && *proxies.get() ? *proxies.get() : "";
    return first.starts_with("direct") ? "" : first;
}

struct FreeKeys {
    void operator()(GKeyFile* keys) const { g_key_file_unref(keys); }
};

/// GIO knows KDE's settings only with a plugin that Debian 12 does not install. Null when they name no proxy.
Owned<GProxyResolver> read_kde_settings()
{
    const char* const desktop = g_getenv("XDG_CURRENT_DESKTOP");
    if (!desktop || std::string_view(desktop).find("KDE") == std::string_view::npos) return nullptr;
    constexpr const char* group = "Proxy Settings";
    constexpr int manual = 1;
    const std::string file = std::string(g_get_user_config_dir()) + "/kioslaverc";
    const std::unique_ptr<GKeyFile, FreeKeys> keys(g_key_file_new());
    const bool is_read = g_key_file_load_from_file(keys.get(), file.c_str(), G_KEY_FILE_NONE, nullptr);
    if (!is_read || g_key_file_get_integer(keys.get(), group, "ProxyType", nullptr) != manual) return nullptr;

    const auto read = [&](const char* key) {
        const OwnedText text(g_key_file_get_string(keys.get(), group, key, nullptr));
        std::string value = text ? text.get() : "";
        std::ranges::replace(value, ' ', ':'); // a blank stands before the port
        return value;
    };
    const OwnedText exceptions(g_key_file_get_string(keys.get(), group, "NoProxyFor", nullptr));
    const OwnedTexts direct(g_strsplit_set(exceptions ? exceptions.get() : "", ", ", -1));
    const std::string socks = read("socksProxy");
    Owned<GProxyResolver> resolver(
        g_simple_proxy_resolver_new(socks.empty() ? nullptr : socks.c_str(), direct.get()));
    for (const char* scheme : {"http", "https"}) {
        const std::string proxy = read((std::string(scheme) + "Proxy").c_str());
        if (proxy.empty()) continue;
        g_simple_proxy_resolver_set_uri_proxy(G_SIMPLE_PROXY_RESOLVER(resolver.get()), scheme, proxy.c_str());
    }
    return resolver;
}

}

void follow_proxy_settings()
{
    g_proxy_resolver_get_default();
}

std::string find_desktop_proxy(const std::string& address)
{
    const std::string proxy = ask(g_proxy_resolver_get_default(), address);
    if (!proxy.empty()) return proxy;
    const Owned<GProxyResolver> settings = read_kde_settings();
    return settings ? ask(settings.get(), address) : "";
}
