#include "http/proxy.h"

#include <cstdlib>

#include "base/text.h"
#include "base/url.h"
#include "base/url_host.h"

namespace http {

namespace {

FindProxy& desktop_proxy()
{
    static auto* const find = new FindProxy;
    return *find;
}

/// By libcurl's own rules. HTTP_PROXY is not among them: servers set it from the header of a request.
std::string environment_proxy(const std::string& scheme)
{
    const std::string names[]
        = {scheme + "_proxy", scheme == "https" ? "HTTPS_PROXY" : "", "all_proxy", "ALL_PROXY"};
    for (const std::string& name : names) {
        const char* const value = std::getenv(name.c_str());
        if (value && *value) return value;
    }
    return {};
}

/// Where the proxy has to look names up itself, libcurl wants another scheme. Names that are looked up here
/// may lead to a wrong server in the very networks that need a proxy.
std::string look_names_up_there(const std::string& proxy)
{
    const std::string scheme = ascii_lower(proxy.substr(0, proxy.find("://")));
    if (scheme != "socks" && scheme != "socks5") return proxy;
    return "socks5h" + proxy.substr(scheme.size());
}

}

void set_desktop_proxy(FindProxy find)
{
    desktop_proxy() = std::move(find);
}

std::string find_proxy(const std::string& address)
{
    const auto url = parse_http_url(address);
    // The program's own server, and models that run on the user's machine.
    if (!url || is_loopback_host(url->host)) return {};
    std::string proxy = environment_proxy(url->scheme);
    if (proxy.empty() && desktop_proxy()) proxy = desktop_proxy()(url->origin());
    return look_names_up_there(proxy);
}

}
