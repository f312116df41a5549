#include "settings/connection_auth.h"

#include "base/url.h"
#include "models/settings.h"
#include "providers/auth_headers.h"
#include "providers/route.h"

std::string read_base_url(const Json& record)
{
    const std::string typed = get_trimmed_str(record, "baseUrl");
    const std::string_view address = strip_api_address(typed);
    return is_plain_http_url(address) ? std::string(address) : "";
}

bool is_address_as_key(std::string_view key)
{
    return key.starts_with("http://") || key.starts_with("https://");
}

void normalize_connection_auth(Json& connection)
{
    clean_connection_key(connection);
    if (get_json_str(connection, "authMode") == "custom-header") {
        CustomAuthHeader header = validate_custom_auth_header(connection);
        connection["authHeaderName"] = std::move(header.name);
        connection["authHeaderPrefix"] = std::move(header.prefix);
    } else {
        connection.erase("authHeaderName");
        connection.erase("authHeaderPrefix");
    }
}
