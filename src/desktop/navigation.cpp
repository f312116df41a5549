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
    if (is_own_address(address, native.app.origin)) return true;
    if (parse_http_url(address)) {
        native.app.background.start(
            [&native, address](std::stop_token) { native.shell.open_in_browser(address); });
    }
    return false;
}
