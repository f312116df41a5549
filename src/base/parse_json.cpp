#include <algorithm>
#include <optional>
#include <vector>

#include "base/error.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/number.h"

namespace {

using Texts = std::vector<std::string_view>;

constexpr int deepest_level = 128;
constexpr std::size_t long_text = 64 * 1024;

std::size_t find_closing_quote(std::string_view json, std::size_t opening_quote)
{
    std::size_t end = opening_quote;
    while ((end = json.find('"', end + 1)) != std::string_view::npos) {
        const std::size_t before_escapes = json.find_last_not_of('\\', end - 1);
        if ((end - before_escapes) % 2 == 1) return end;
    }
    return json.size();
}

/// True for printable ASCII without escapes: such a text means just what it says.
bool is_plain(std::string_view text)
{
    return std::ranges::all_of(text, [](char c) { return c >= ' ' && c < 0x7F && c != '\\'; });
}

bool is_key(std::string_view json, std::size_t closing_quote)
{
    const std::size_t next = json.find_first_not_of(" \t\r\n", closing_quote + 1);
    return next != std::string_view::npos && json[next] == ':';
}

/// The long plain texts in a document. Nothing for one that is nested too deeply: copying and destroying a
/// value recurse, so it would end the program.
std::optional<Texts> find_long_texts(std::string_view json)
{
    Texts texts;
    int depth = 0;
    for (std::size_t i = 0; i < json.size(); ++i) {
        const char c = json[i];
        if (c == '"') {
            const std::size_t end = find_closing_quote(json, i);
            const std::string_view text = json.substr(i + 1, end - i - 1);
            if (text.size() >= long_text && is_plain(text) && !is_key(json, end)) texts.push_back(text);
            i = end;
        } else if (c == '[' || c == '{') {
            if (++depth > deepest_level) return std::nullopt;
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    return texts;
}

Json parse(std::string_view text)
{
    try {
        return Json::parse(text);
    } catch (const Json::exception& error) {
        throw InternalError("JSON 内容无效", LogText{error.what()});
    }
}

void put_back(Json& value, const std::string& mark, const Texts& texts)
{
    if (value.is_structured()) {
        for (Json& member : value) put_back(member, mark, texts);
    } else if (value.is_string()) {
        auto& text = value.get_ref<std::string&>();
        if (text.starts_with(mark)) text = texts[*parse_u64(text.substr(mark.size()))];
    }
}

/// The parser takes a second for 100 MB of pictures in Base64, copying them takes a tenth of that. So they
/// are left out, with marks in their places that no document can foresee.
Json parse_without(const Texts& texts, std::string_view json)
{
    const std::string mark = new_uuid();
    std::string rest;
    const char* begin = json.data();
    for (std::size_t i = 0; i < texts.size(); ++i) {
        rest.append(begin, texts[i].data()).append(mark).append(std::to_string(i));
        begin = texts[i].data() + texts[i].size();
    }
    rest.append(begin, json.data() + json.size());
    Json value = parse(rest);
    put_back(value, mark, texts);
    return value;
}

}

Json parse_json(std::string_view text)
{
    const auto long_texts = find_long_texts(text);
    if (!long_texts) throw InternalError("JSON 嵌套超过 128 层");
    if (!long_texts->empty()) {
        try {
            return parse_without(*long_texts, text);
        } catch (const InternalError&) {
            // The whole text tells where the fault is.
        }
    }
    return parse(text);
}
