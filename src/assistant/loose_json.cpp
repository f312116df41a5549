#include "assistant/loose_json.h"

#include <string>

#include "base/error.h"
#include "base/number.h"

namespace {

constexpr int deepest_level = 64;

/// Writes the text in quotes at `at` as strict JSON and gives the place behind it.
std::size_t copy_quoted(std::string_view text, std::size_t at, std::string& json)
{
    json += text[at++];
    while (at < text.size()) {
        const char c = text[at++];
        if (c == '\n') {
            json += "\\n";
        } else if (c == '\t') {
            json += "\\t";
        } else if (c == '\\' && at < text.size() && text[at] >= ' ') {
            json += c;
            json += text[at++];
        } else if (static_cast<unsigned char>(c) >= ' ') {
            json += c;
        }
        if (c == '"') break;
    }
    return at;
}

/// The place behind a comment at `at`, or `at` itself when there is none.
std::size_t skip_comment(std::string_view text, std::size_t at)
{
    const std::string_view rest = text.substr(at);
    const std::string_view end = rest.starts_with("//") ? "\n" : rest.starts_with("/*") ? "*/" : "";
    if (end.empty()) return at;
    const std::size_t found = rest.find(end, 2);
    return found == rest.npos ? text.size() : at + found + end.size();
}

/// The last character that means something; a text never ends with one of those that are looked for.
char last_mark(const std::string& json)
{
    const std::size_t at = json.find_last_not_of(" \t\r\n");
    return at == json.npos ? ' ' : json[at];
}

std::optional<Json> parse(const std::string& json)
{
    try {
        return parse_json(json);
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

}

std::optional<LooseObject> read_loose_object(std::string_view text)
{
    std::string json;
    int depth = 0;
    std::size_t at = 0;
    while (at < text.size()) {
        const char c = text[at];
        if (c == '"') {
            at = copy_quoted(text, at, json);
            continue;
        }
        if (const std::size_t behind = skip_comment(text, at); behind != at) {
            at = behind;
            continue;
        }
        ++at;
        const char before = last_mark(json);
        if (c == ',' && (before == ',' || before == '{' || before == '[')) continue;
        if (c == '{' || c == '[') ++depth;
        if (c == '}' || c == ']') {
            --depth;
            if (before == ',') json.erase(json.rfind(','));
        }
        json += c;
        if (depth > deepest_level) return std::nullopt;
        if (depth > 0) continue;
        auto value = parse(json);
        if (!value || !value->is_object()) return std::nullopt;
        return LooseObject{std::move(*value), at};
    }
    return std::nullopt;
}

bool make_number(Json& value)
{
    if (value.is_string()) {
        const std::string text = get_trimmed_str(value);
        if (const auto whole = parse_i64(text)) {
            value = *whole;
        } else if (const auto decimal = parse_decimal(text)) {
            value = *decimal;
        }
    }
    return value.is_number();
}
