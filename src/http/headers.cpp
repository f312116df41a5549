/*
 * Keeps header lines as a list that is searched from the front, and picks parameters out of one
 * header's value. A name may occur more than once, which is why adding leaves earlier lines alone
 * while setting first clears them. Received parameter values pass through UTF-8 repair before they
 * are handed out.
 */
#include "http/headers.h"

#include <algorithm>

#include "base/text.h"

namespace http {

std::optional<std::string_view> Headers::get(std::string_view name) const
{
    for (const auto& [known, value] : lines_) {
        if (equal_ignoring_ascii_case(known, name)) return value;
    }
    return std::nullopt;
}

void Headers::add(std::string name, std::string value)
{
    lines_.emplace_back(std::move(name), std::move(value));
}

void Headers::remove(std::string_view name)
{
    std::erase_if(lines_, [&](const auto& line) { return equal_ignoring_ascii_case(line.first, name); });
}

void Headers::set(std::string name, std::string value)
{
    // The new line goes to the end of the list, not to the place of the old one.
    remove(name);
    add(std::move(name), std::move(value));
}

std::optional<std::string> header_parameter(std::string_view header, std::string_view name)
{
    std::size_t at = header.find(';');
    while (at != std::string_view::npos) {
        const std::size_t equals = header.find('=', at);
        if (equals == std::string_view::npos) return std::nullopt;
        // The name is judged first, but the value is read even when it does not fit. Otherwise a
        // semicolon inside its quotes would count as the start of the next parameter.
        const bool found = equal_ignoring_ascii_case(trim(header.substr(at + 1, equals - at - 1)), name);

        std::string value;
        at = equals + 1;
        if (at < header.size() && header[at] == '"') {
            for (++at; at < header.size() && header[at] != '"'; ++at) {
                // A backslash escapes just a quote or another backslash. Before anything else it
                // stays, so "a\b" keeps all three characters.
                const bool escaped = header[at] == '\\' && at + 1 < header.size()
                    && (header[at + 1] == '"' || header[at + 1] == '\\');
                if (escaped) ++at;
                value += header[at];
            }
            at = header.find(';', at);
        } else {
            const std::size_t end = header.find(';', at);
            value = trim(header.substr(at, end == std::string_view::npos ? end : end - at));
            at = end;
        }
        if (found) return make_valid_utf8(std::move(value));
    }
    return std::nullopt;
}

bool is_header_text(std::string_view value)
{
    // Bytes from 0x80 on fail whether char is signed or not: they are either negative or above
    // 0x7e. An empty value passes.
    return std::all_of(
        value.begin(), value.end(), [](char c) { return (c >= 0x20 && c <= 0x7e) || c == '\t'; });
}

}
