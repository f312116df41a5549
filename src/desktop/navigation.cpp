#include "desktop/navigation.h"

#include "base/url.h"

bool is_own_address(std::string_view address, std::string_view origin)
{
    constexpr std::string_view blob = "blob:";
    if (address.starts_with(blob)) address.remove_prefix(blob.size());
    const auto url = parse_http_url(address);
    return url && url->origin() == origin;
}

bool allow_navigation(NativeState& native, const std::string& address)
{
    const auto url = parse_http_url(address);
    // A bare file in place of the interface would offer no way back.
    if (is_own_address(address, native.app.origin)) return !url || !url->path.starts_with("/api/");
    if (url) {
        native.app.background.start(
            [&native, address](std::stop_token) { native.shell.open_in_browser(address); });
    }
    return false;
}

std::string entry_address(const AppState& app, std::string_view page)
{
    const auto url = is_own_address(page, app.origin) ? parse_http_url(page) : std::nullopt;
    Url entry = url.value_or(*parse_http_url(app.origin));
    const std::string token = "desktopToken=" + app.session_token;
    if (!entry.query)
        entry.query = token;
    else if (entry.query->find(token) == std::string::npos)
        *entry.query += "&" + token;
    return entry.text();
}
