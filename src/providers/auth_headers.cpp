#include "providers/auth_headers.h"

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "base/url.h"
#include "providers/hosts.h"
#include "providers/protocols.h"

namespace {

constexpr std::string_view reserved_names[]
    = {"te", "host", "cookie", "expect", "accept", "origin", "upgrade", "trailer", "referer", "forwarded",
        "connection", "set-cookie", "keep-alive", "user-agent", "content-type", "api-revision",
        "content-length", "accept-encoding", "content-encoding", "transfer-encoding"};

bool is_header_name(std::string_view name)
{
    return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')
            || std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

std::string custom_name(const Json& connection)
{
    const std::string& typed = get_json_str(connection, "authHeaderName");
    std::string name = typed;
    name.erase(0, name.find_first_not_of(' '));
    name.erase(name.find_last_not_of(' ') + 1);
    if (!is_header_name(name)) throw ApiError(400, "请填写有效的鉴权请求头名称");

    name = ascii_lower(name);
    if (typed.size() > 128 || name.starts_with("proxy-") || name.starts_with("x-forwarded-")
        || std::ranges::find(reserved_names, name) != std::end(reserved_names)) {
        throw ApiError(400, "该请求头不能用于自定义鉴权");
    }
    return name;
}

std::string custom_prefix(const Json& connection)
{
    const Json& prefix = get_json_member(connection, "authHeaderPrefix");
    if (prefix.is_null()) return {};
    const std::string& text = get_json_str(connection, "authHeaderPrefix");
    const bool printable = std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
    if (!prefix.is_string() || text.size() > 100 || !printable) {
        throw ApiError(400, "鉴权前缀仅支持可打印的英文字符，最多 100 个字符");
    }
    return std::string(trim(text));
}

std::string build_auth_header_value(std::string_view prefix, std::string_view key)
{
    std::string value(prefix);
    if (!value.empty()) value += ' ';
    value += key;
    if (!http::is_header_text(value)) throw ApiError(400, "API Key 格式无效");
    return value;
}

}

CustomAuthHeader validate_custom_auth_header(const Json& connection)
{
    std::string name = custom_name(connection);
    return {std::move(name), custom_prefix(connection)};
}

bool is_at_own_provider(std::string_view protocol, std::string_view base)
{
    const char* const domain = find_provider_protocol(protocol).own_domain;
    if (!domain) return false;
    const auto address = parse_http_url(base);
    return address && address->host == provider_host(domain);
}

http::Headers build_auth_headers(
    const Json& connection, std::string_view key, std::string_view protocol, std::string_view base)
{
    const Json& stored_mode = get_json_member(connection, "authMode");
    const std::string mode = stored_mode.is_string() ? stored_mode.get<std::string>() : "bearer";

    const ProviderProtocol& row = find_provider_protocol(protocol);
    http::Headers headers;
    const auto add = [&](std::string name, std::string_view prefix = {}) {
        headers.add(std::move(name), build_auth_header_value(prefix, key));
    };
    if (is_at_own_provider(protocol, base)) {
        add(row.own_key_header);
        return headers;
    }
    // A protocol's own header counts only when the user chose none of the first three modes.
    if (mode == "api-key" || mode == "x-api-key") {
        add(mode);
    } else if (mode == "custom-header") {
        CustomAuthHeader header = validate_custom_auth_header(connection);
        add(std::move(header.name), header.prefix);
    } else if (row.key_header) {
        add(row.key_header, row.key_prefix);
    } else if (mode == "bearer" || mode == "bearer-and-x-goog-api-key") {
        add("Authorization", "Bearer");
        if (mode != "bearer") add("x-goog-api-key");
    } else if (mode == "x-goog-api-key") {
        add("x-goog-api-key");
    } else {
        throw ApiError(400, "不支持的鉴权方式");
    }
    return headers;
}
