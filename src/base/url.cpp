#include "base/url.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <vector>

#include "base/hash.h"
#include "base/text.h"
#include "base/url_host.h"

namespace {

void append_percent(std::string& text, char byte)
{
    constexpr char digits[] = "0123456789ABCDEF";
    const auto value = static_cast<unsigned char>(byte);
    text += {'%', digits[value >> 4], digits[value & 15]};
}

/// Encodes controls, what is not ASCII, and the characters of `reserved`. "%" stays as it is.
std::string encode_reserved(std::string_view text, std::string_view reserved)
{
    std::string result;
    for (const char c : text) {
        const bool printable = c >= ' ' && c < 0x7F;
        if (!printable || reserved.find(c) != std::string_view::npos) {
            append_percent(result, c);
        } else {
            result += c;
        }
    }
    return result;
}

constexpr std::string_view reserved_in_fragment = " \"<>`";
constexpr std::string_view reserved_in_query = " \"#<>'";
constexpr std::string_view reserved_in_path = " \"#<>?^`{}";
constexpr std::string_view reserved_in_user = " \"#<>?^`{}/:;=@[\\]|";

/// Cuts `text` at the first character of `ends` and returns what stands before it.
std::string_view take_until(std::string_view& text, std::string_view ends)
{
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

/// "%2e" counts as a dot.
bool is_dots(std::string_view segment, std::size_t count)
{
    for (; count > 0; --count) {
        if (segment.starts_with('.')) {
            segment.remove_prefix(1);
        } else if (equal_ignoring_ascii_case(segment.substr(0, 3), "%2e")) {
            segment.remove_prefix(3);
        } else {
            return false;
        }
    }
    return segment.empty();
}

std::string normalize_path(std::string_view text)
{
    std::vector<std::string> segments;
    bool more = !text.empty();
    while (more) {
        text.remove_prefix(1);
        const std::string_view segment = take_until(text, "/\\");
        more = !text.empty();
        if (is_dots(segment, 2)) {
            if (!segments.empty()) segments.pop_back();
            if (!more) segments.emplace_back();
        } else if (is_dots(segment, 1)) {
            if (!more) segments.emplace_back();
        } else {
            segments.push_back(encode_reserved(segment, reserved_in_path));
        }
    }
    std::string path;
    for (const std::string& segment : segments) path.append("/").append(segment);
    return path.empty() ? "/" : path;
}

/// Reads "host:port". False when one of them is wrong.
bool read_host_and_port(std::string_view text, Url& url)
{
    const std::size_t bracket = text.find(']');
    const std::size_t colon = text.find(':', text.starts_with('[') && bracket != text.npos ? bracket : 0);
    if (colon != std::string_view::npos && colon + 1 < text.size()) {
        std::uint16_t port = 0;
        const char* const end = text.data() + text.size();
        const auto [stop, error] = std::from_chars(text.data() + colon + 1, end, port);
        if (error != std::errc() || stop != end) return false;
        if (port != (url.scheme == "https" ? 443 : 80)) url.port = port;
    }
    auto host = parse_url_host(text.substr(0, colon));
    if (!host) return false;
    url.host = std::move(*host);
    return true;
}

}

std::string Url::origin() const
{
    return scheme + "://" + host + (port ? ":" + std::to_string(port) : "");
}

std::string Url::text() const
{
    std::string result = scheme + "://";
    if (!username.empty() || !password.empty()) {
        result += username;
        if (!password.empty()) result.append(":").append(password);
        result += '@';
    }
    result += host;
    if (port) result.append(":").append(std::to_string(port));
    result += path;
    if (query) result.append("?").append(*query);
    if (fragment) result.append("#").append(*fragment);
    return result;
}

std::optional<Url> parse_http_url(std::string_view text)
{
    const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
    while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
    while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
    std::string cleaned(text);
    std::erase_if(cleaned, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });

    std::string_view rest = cleaned;
    Url url;
    url.scheme = ascii_lower(take_until(rest, ":"));
    if (rest.empty() || (url.scheme != "http" && url.scheme != "https")) return std::nullopt;
    rest.remove_prefix(std::min(rest.find_first_not_of("/\\", 1), rest.size()));

    std::string_view authority = take_until(rest, "/\\?#");
    if (const std::size_t at = authority.rfind('@'); at != std::string_view::npos) {
        std::string_view user = authority.substr(0, at);
        authority.remove_prefix(at + 1);
        url.username = encode_reserved(take_until(user, ":"), reserved_in_user);
        if (!user.empty()) url.password = encode_reserved(user.substr(1), reserved_in_user);
    }
    if (!read_host_and_port(authority, url)) return std::nullopt;

    url.path = normalize_path(take_until(rest, "?#"));
    if (rest.starts_with('?')) {
        rest.remove_prefix(1);
        url.query = encode_reserved(take_until(rest, "#"), reserved_in_query);
    }
    if (rest.starts_with('#')) url.fragment = encode_reserved(rest.substr(1), reserved_in_fragment);
    return url;
}

bool is_plain_http_url(std::string_view text)
{
    const auto url = parse_http_url(text);
    return url && url->username.empty() && url->password.empty() && !url->query && !url->fragment;
}

std::string percent_decode(std::string_view text)
{
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const int high = text[i] == '%' && i + 2 < text.size() ? hex_value(text[i + 1]) : -1;
        const int low = high >= 0 ? hex_value(text[i + 2]) : -1;
        if (low < 0) {
            result += text[i];
        } else {
            result += static_cast<char>(high << 4 | low);
            i += 2;
        }
    }
    return result;
}

std::string form_encode(std::string_view text)
{
    std::string result;
    for (const char c : text) {
        if (is_alphanumeric(c) || c == '*' || c == '-' || c == '.' || c == '_') {
            result += c;
        } else if (c == ' ') {
            result += '+';
        } else {
            append_percent(result, c);
        }
    }
    return result;
}
