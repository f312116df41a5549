#include "base/text.h"

#include <algorithm>

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace {

const std::uint8_t* bytes_of(std::string_view text)
{
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

char lower(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

}

std::string_view trim(std::string_view text)
{
    std::int32_t begin = 0, end = static_cast<std::int32_t>(text.size());
    while (begin < end) {
        std::int32_t next = begin;
        UChar32 c;
        U8_NEXT(bytes_of(text), next, end, c);
        if (c < 0 || !u_isUWhiteSpace(c)) break;
        begin = next;
    }
    while (end > begin) {
        std::int32_t before = end;
        UChar32 c;
        U8_PREV(bytes_of(text), begin, before, c);
        if (c < 0 || !u_isUWhiteSpace(c)) break;
        end = before;
    }
    return text.substr(begin, end - begin);
}

std::string_view trim_end(std::string_view text, char unwanted)
{
    return text.substr(0, text.find_last_not_of(unwanted) + 1);
}

std::string ascii_lower(std::string_view text)
{
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), lower);
    return result;
}

bool equal_ignoring_ascii_case(std::string_view left, std::string_view right)
{
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
        [](char a, char b) { return lower(a) == lower(b); });
}

std::string unicode_lower(std::string_view text)
{
    std::string result;
    icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())})
        .toLower(icu::Locale::getRoot())
        .toUTF8String(result);
    return result;
}

std::size_t count_code_points(std::string_view text)
{
    return std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xC0) != 0x80; });
}

std::string_view first_code_points(std::string_view text, std::size_t count)
{
    std::size_t end = 0;
    for (; end < text.size(); ++end) {
        if ((text[end] & 0xC0) != 0x80 && count-- == 0) break;
    }
    return text.substr(0, end);
}

std::string make_valid_utf8(std::string text)
{
    const auto size = static_cast<std::int32_t>(text.size());
    std::string repaired;
    std::int32_t kept = 0;
    for (std::int32_t i = 0; i < size;) {
        const std::int32_t start = i;
        UChar32 c;
        U8_NEXT(bytes_of(text), i, size, c);
        if (c >= 0) continue;
        repaired.append(text, kept, start - kept).append("\xEF\xBF\xBD");
        kept = i;
    }
    if (kept == 0) return text;
    return repaired.append(text, kept, std::string::npos);
}

bool has_control_characters(std::string_view text)
{
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        if (byte < 0x20 || byte == 0x7f) return true;
        // U+0080 to U+009F are C2 80 to C2 9F; no other character has C2 before such a byte.
        if (byte == 0xc2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xa0)
            return true;
    }
    return false;
}

std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> pieces;
    for (;;) {
        const std::size_t end = text.find(separator);
        pieces.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return pieces;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> split_words(std::string_view text)
{
    std::vector<std::string_view> words;
    const auto size = static_cast<std::int32_t>(text.size());
    std::int32_t start = 0;
    for (std::int32_t i = 0; i < size;) {
        const std::int32_t end = i;
        UChar32 c;
        U8_NEXT(bytes_of(text), i, size, c);
        if (c < 0 || !u_isUWhiteSpace(c)) continue;
        if (end > start) words.push_back(text.substr(start, end - start));
        start = i;
    }
    if (size > start) words.push_back(text.substr(start));
    return words;
}

bool contains_any(std::string_view text, std::initializer_list<std::string_view> parts)
{
    return std::any_of(parts.begin(), parts.end(),
        [text](std::string_view part) { return text.find(part) != std::string_view::npos; });
}

std::string replace_all(std::string text, std::string_view from, std::string_view to)
{
    std::size_t at = text.find(from), kept = 0;
    if (at == std::string::npos) return text;
    std::string result;
    for (; at != std::string::npos; at = text.find(from, kept)) {
        result.append(text, kept, at - kept).append(to);
        kept = at + from.size();
    }
    return result.append(text, kept);
}
