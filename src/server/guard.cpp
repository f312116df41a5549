#include "server/guard.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

#include <openssl/crypto.h>

#include "base/text.h"

namespace {

std::string_view port_text(const AppState& state)
{
    return std::string_view(state.origin).substr(state.origin.rfind(':') + 1);
}

std::string cookie_name(const AppState& state)
{
    return "lumetra_session_" + std::string(port_text(state));
}

/// A header whose value is no plain text counts as absent.
std::optional<std::string_view> text_header(const http::Request& request, std::string_view name)
{
    const auto value = request.headers().get(name);
    return value && http::is_header_text(*value) ? value : std::nullopt;
}

std::optional<std::string_view> cookie_token(const AppState& state, const http::Request& request)
{
    const auto cookies = text_header(request, "cookie");
    if (!cookies) return std::nullopt;
    const std::string start = cookie_name(state) + "=";
    for (const std::string_view cookie : split(*cookies, ';')) {
        if (trim(cookie).starts_with(start)) return trim(cookie).substr(start.size());
    }
    return std::nullopt;
}

/// The first source that is there decides, whatever its token.
std::optional<std::string> sent_token(const AppState& state, const http::Request& request)
{
    if (const auto token = text_header(request, "x-canvas-desktop-token")) return std::string(*token);
    if (const auto token = cookie_token(state, request)) return std::string(*token);
    if (request.method() == "GET" || request.method() == "HEAD") return request.query("desktopToken");
    return std::nullopt;
}

bool is_own_request(const AppState& state, const http::Request& request)
{
    const std::string_view origin = state.origin;
    const auto host = text_header(request, "host");
    if (host && *host != origin.substr(origin.find("//") + 2)) return false;
    if (text_header(request, "origin").value_or(origin) != origin) return false;
    if (text_header(request, "sec-fetch-site") == "cross-site") return false;

    const auto token = sent_token(state, request);
    const std::string& wanted = state.session_token;
    return token && !wanted.empty() && token->size() == wanted.size()
        && CRYPTO_memcmp(token->data(), wanted.data(), wanted.size()) == 0;
}

/// Requests that only watch the program are no activity of their own.
bool is_counted(std::string_view path)
{
    return path.starts_with("/api/") && path != "/api/desktop/media" && path != "/api/desktop/health"
        && path != "/api/desktop/activity" && !path.starts_with("/api/desktop/answers/");
}

}

http::Response guard_local_request(
    AppState& state, http::Request& request, const std::function<http::Response(http::Request&)>& next)
{
    if (!is_own_request(state, request)) return http::error(ApiError(403, "此服务仅供本机画布软件使用"));

    std::optional<ActiveRequest> active;
    if (is_counted(request.path())) active.emplace(state);
    http::Response response = next(request);
    response.headers.set(
        "set-cookie", cookie_name(state) + "=" + state.session_token + "; Path=/; HttpOnly; SameSite=Strict");
    response.headers.set("referrer-policy", "no-referrer");
    response.headers.set("x-content-type-options", "nosniff");
    response.headers.set("x-frame-options", "DENY");
    return response;
}
