#include "server/guard.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <openssl/crypto.h>

#include "base/hash.h"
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

/// Browsers send a cookie to every port of this machine, so it does not hold the token itself.
std::string cookie_value(const AppState& state)
{
    return sha256_hex("cookie " + state.session_token);
}

std::optional<std::string_view> sent_cookie(const AppState& state, const http::Request& request)
{
    const auto cookies = text_header(request, "cookie");
    if (!cookies) return std::nullopt;
    const std::string start = cookie_name(state) + "=";
    for (const std::string_view cookie : split(*cookies, ';')) {
        if (trim(cookie).starts_with(start)) return trim(cookie).substr(start.size());
    }
    return std::nullopt;
}

bool is_same_secret(std::string_view sent, std::string_view wanted)
{
    return sent.size() == wanted.size() && CRYPTO_memcmp(sent.data(), wanted.data(), wanted.size()) == 0;
}

bool only_reads(const http::Request& request)
{
    return request.method() == "GET" || request.method() == "HEAD";
}

/// What a browser loads by itself, without the page's own headers: the page's files, pictures, sound, films.
bool is_loaded_by_browser(std::string_view path)
{
    if (!path.starts_with("/api/")) return true;
    if (path.starts_with("/api/assets/") || path.starts_with("/api/shared-library/asset/")) return true;
    const std::vector<std::string_view> names = split(path, '/');
    if (names.size() < 6 || names[2] != "ai-canvases") return false;
    return names[4] == "assets" || names[names.size() - 2] == "diagnostics";
}

bool is_own_request(const AppState& state, const http::Request& request)
{
    const std::string_view origin = state.origin;
    const auto host = text_header(request, "host");
    if (host && *host != origin.substr(origin.find("//") + 2)) return false;
    if (text_header(request, "origin").value_or(origin) != origin) return false;
    if (text_header(request, "sec-fetch-site") == "cross-site") return false;

    if (carries_session_token(state, request)) return true;
    if (state.session_token.empty() || text_header(request, "x-canvas-desktop-token")) return false;
    const auto cookie = sent_cookie(state, request);
    return cookie && only_reads(request) && is_loaded_by_browser(request.path())
        && is_same_secret(*cookie, cookie_value(state));
}

/// Requests that only watch the program are no activity of their own.
bool is_counted(std::string_view path)
{
    return path.starts_with("/api/") && path != "/api/desktop/media" && path != "/api/desktop/health"
        && path != "/api/desktop/activity" && !path.starts_with("/api/desktop/answers/");
}

}

bool carries_session_token(const AppState& state, const http::Request& request)
{
    std::optional<std::string> token;
    if (const auto header = text_header(request, "x-canvas-desktop-token"))
        token = *header;
    else if (only_reads(request))
        token = request.query("desktopToken");
    return token && !state.session_token.empty() && is_same_secret(*token, state.session_token);
}

http::Response guard_local_request(
    AppState& state, http::Request& request, const std::function<http::Response(http::Request&)>& next)
{
    if (!is_own_request(state, request)) return http::error(ApiError(403, "此服务仅供本机画布软件使用"));

    std::optional<ActiveRequest> active;
    if (is_counted(request.path())) active.emplace(state);
    http::Response response = next(request);
    response.headers.set(
        "set-cookie", cookie_name(state) + "=" + cookie_value(state) + "; Path=/; HttpOnly; SameSite=Strict");
    response.headers.set("referrer-policy", "no-referrer");
    response.headers.set("x-content-type-options", "nosniff");
    response.headers.set("x-frame-options", "DENY");
    return response;
}
