#include "server/interface_files.h"

#include <cstdlib>
#include <optional>

#include "base/resources.h"
#include "base/text.h"
#include "http/client.h"
#include "server/guard.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> media_types[] = {
    {"css", "text/css"},
    {"gif", "image/gif"},
    {"html", "text/html"},
    {"ico", "image/x-icon"},
    {"jpg", "image/jpeg"},
    {"js", "text/javascript"},
    {"json", "application/json"},
    {"map", "application/json"},
    {"png", "image/png"},
    {"svg", "image/svg+xml"},
    {"ttf", "font/ttf"},
    {"txt", "text/plain"},
    {"wasm", "application/wasm"},
    {"webp", "image/webp"},
    {"woff", "font/woff"},
    {"woff2", "font/woff2"},
};

std::string_view media_type_of(std::string_view file_name)
{
    const std::size_t dot = file_name.rfind('.');
    for (const auto& [extension, type] : media_types) {
        if (dot != std::string_view::npos && equal_ignoring_ascii_case(file_name.substr(dot + 1), extension))
            return type;
    }
    return "application/octet-stream";
}

const EmbeddedFile* find_page_file(std::string_view path)
{
    for (const EmbeddedFile* file = page_files; file->name; ++file) {
        if (file->name == path) return file;
    }
    return nullptr;
}

/// The page learns from this object where the program listens and which token it wants. Whoever does not know
/// the token yet is not told: the cookie may have been sent to another program on this machine.
std::string with_connection(const AppState& state, const http::Request& request, std::string page)
{
    if (!carries_session_token(state, request)) return page;
    const Json connection{
        {"origin", state.origin}, {"token", state.session_token}, {"development", state.development}};
    const std::string text = replace_all(json_value_to_string(connection), "<", "\\u003c");
    return replace_all(make_valid_utf8(std::move(page)), "</head>",
        "<script>window.__LUMETRA__=" + text + ";</script></head>");
}

http::Response serve_file(const AppState& state, const http::Request& request, const EmbeddedFile& file)
{
    std::string content(file.content());
    const bool is_page = file.name == std::string_view("index.html");
    if (is_page) content = with_connection(state, request, std::move(content));
    auto response = http::bytes(200, std::string(media_type_of(file.name)), std::move(content));
    response.headers.add("cache-control", is_page ? "no-store" : "private, max-age=3600");
    return response;
}

/// The answer of the page's development server; nothing when it breaks off.
std::optional<http::Response> forward(const AppState& state, const http::Request& request, const char* server)
{
    http::Answer answer;
    try {
        answer = http::send({.url = server + request.target()});
    } catch (const http::CallError& error) {
        if (error.head_arrived) return std::nullopt;
        return http::text(502, error.full_text());
    }
    http::Response response{answer.status, {}, std::move(answer.body)};
    for (const auto* name : {"content-type", "cache-control"}) {
        if (const auto value = answer.headers.get(name)) response.headers.add(name, std::string(*value));
    }
    const auto type = response.headers.get("content-type").value_or("");
    if (http::is_header_text(type) && type.starts_with("text/html")) {
        response.body = with_connection(state, request, std::get<std::string>(std::move(response.body)));
    }
    return response;
}

}

http::Response serve_web_ui(AppState& state, const http::Request& request)
{
    std::string_view path = request.path();
    if (path.starts_with("/api/")) return http::error(make_not_found_error("接口不存在"));
    if (request.method() != "GET" && request.method() != "HEAD") return {405, {}, {}};

    const char* server = state.development ? std::getenv("LUMETRA_VITE_ORIGIN") : nullptr;
    if (server) {
        if (auto response = forward(state, request, server)) return std::move(*response);
    }

    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    if (const EmbeddedFile* file = find_page_file(path)) return serve_file(state, request, *file);
    // A missing file is never answered with the page.
    const std::size_t last_slash = path.rfind('/');
    if (path.substr(last_slash + 1).find('.') != std::string_view::npos) return {404, {}, {}};
    if (const EmbeddedFile* page = find_page_file("index.html")) return serve_file(state, request, *page);
    return http::text(503, "请先构建桌面界面");
}
