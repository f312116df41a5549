#include "base/json_scanner.h"

#include <algorithm>
#include <array>

#include <unicode/utf8.h>

#include "base/error.h"

namespace {

constexpr int deepest_level = 128; // as in parse_json
constexpr std::size_t longest_plain_number = 300; // no such number is too large for a double

[[noreturn]] void fail(std::size_t at)
{
    throw InternalError("JSON 内容无效", LogText{"syntax error at byte " + std::to_string(at)});
}

bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

/// Characters that stand for themselves in a text.
constexpr auto plain_characters = [] {
    std::array<bool, 256> plain{};
    for (int c = ' '; c < 0x80; ++c) plain[c] = c != '"' && c != '\\';
    return plain;
}();

}

char JsonScanner::peek()
{
    while (at_ < text_.size()) {
        const char c = text_[at_];
        if (c != ' ' && c != '\n' && c != '\r' && c != '\t') return c;
        ++at_;
    }
    return 0;
}

std::string_view JsonScanner::skip_value()
{
    const char first = peek();
    const std::size_t begin = at_;
    if (first == '{')
        members([this](std::string_view) { skip_value(); });
    else if (first == '[')
        elements([this] { skip_value(); });
    else if (first == '"')
        skip_text();
    else if (first == 't')
        skip_word("true");
    else if (first == 'f')
        skip_word("false");
    else if (first == 'n')
        skip_word("null");
    else
        skip_number();
    return text_.substr(begin, at_ - begin);
}

void JsonScanner::finish()
{
    if (peek() != 0 || at_ < text_.size()) fail(at_);
}

/// False for an empty one, which is then passed.
bool JsonScanner::open(char bracket, char closing)
{
    if (peek() != bracket || ++depth_ > deepest_level) fail(at_);
    ++at_;
    if (peek() != closing) return true;
    ++at_;
    --depth_;
    return false;
}

bool JsonScanner::has_more(char closing)
{
    const char next = peek();
    if (next != ',' && next != closing) fail(at_);
    ++at_;
    if (next == closing) --depth_;
    return next == ',';
}

std::string_view JsonScanner::skip_key()
{
    if (peek() != '"') fail(at_);
    const std::size_t begin = at_ + 1;
    skip_text();
    const std::string_view key = text_.substr(begin, at_ - begin - 1);
    if (peek() != ':') fail(at_);
    ++at_;
    return key;
}

void JsonScanner::skip_text()
{
    const std::size_t begin = at_++;
    bool has_code = false;
    for (;;) {
        while (at_ < text_.size() && plain_characters[static_cast<unsigned char>(text_[at_])]) ++at_;
        if (at_ >= text_.size()) fail(at_);
        if (text_[at_] == '"') {
            ++at_;
            if (has_code) check_token(begin);
            return;
        }
        if (text_[at_] == '\\') {
            const char escaped = at_ + 1 < text_.size() ? text_[at_ + 1] : 0;
            if (escaped == 'u')
                has_code = true;
            else if (escaped == 0 || std::string_view("\"\\/bfnrt").find(escaped) == std::string_view::npos)
                fail(at_);
            at_ += 2;
            continue;
        }
        UChar32 c = -1;
        if (static_cast<unsigned char>(text_[at_]) >= 0x80) {
            const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text_.data());
            U8_NEXT(bytes, at_, text_.size(), c);
        }
        if (c < 0) fail(at_);
    }
}

void JsonScanner::skip_number()
{
    const std::size_t begin = at_;
    const auto skip_digits = [this] {
        const std::size_t first = at_;
        while (at_ < text_.size() && is_digit(text_[at_])) ++at_;
        if (at_ == first) fail(at_);
        return at_ - first;
    };
    if (at_ < text_.size() && text_[at_] == '-') ++at_;
    const bool begins_with_zero = at_ < text_.size() && text_[at_] == '0';
    if (skip_digits() > 1 && begins_with_zero) fail(begin);
    if (at_ < text_.size() && text_[at_] == '.') {
        ++at_;
        skip_digits();
    }
    const bool has_exponent = at_ < text_.size() && (text_[at_] == 'e' || text_[at_] == 'E');
    if (has_exponent) {
        ++at_;
        if (at_ < text_.size() && (text_[at_] == '+' || text_[at_] == '-')) ++at_;
        skip_digits();
    }
    if (has_exponent || at_ - begin > longest_plain_number) check_token(begin);
}

void JsonScanner::skip_word(std::string_view word)
{
    if (!text_.substr(at_).starts_with(word)) fail(at_);
    at_ += word.size();
}

/// For what is rare: characters given as codes and numbers that may be too large.
void JsonScanner::check_token(std::size_t begin) const
{
    if (!Json::accept(text_.substr(begin, at_ - begin))) fail(begin);
}

Json parse_json_members(std::string_view object, std::initializer_list<std::string_view> keys)
{
    Json found = Json::object();
    JsonScanner scanner(object);
    if (scanner.peek() != '{') return found;
    scanner.members([&](std::string_view key) {
        const std::string_view value = scanner.skip_value();
        if (std::ranges::find(keys, key) != keys.end()) found[std::string(key)] = parse_json(value);
    });
    return found;
}
