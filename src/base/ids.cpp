#include "base/ids.h"

#include <openssl/rand.h>

#include "base/error.h"
#include "base/hash.h"
#include "base/text.h"

namespace {

constexpr std::size_t hyphens[] = {8, 13, 18, 23};

std::string hyphenate(std::string digits)
{
    for (const std::size_t at : hyphens) digits.insert(at, 1, '-');
    return digits;
}

}

std::string random_bytes(std::size_t count)
{
    std::string bytes(count, '\0');
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)) != 1) {
        throw InternalError("安全随机数不可用");
    }
    return bytes;
}

std::string new_uuid()
{
    std::string bytes = random_bytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
    return hyphenate(to_hex(bytes));
}

bool is_uuid_text(std::string_view text)
{
    if (text.size() != 36) return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (hyphen ? text[i] != '-' : hex_value(text[i]) < 0) return false;
    }
    return true;
}

std::optional<std::string> parse_uuid(std::string_view text)
{
    if (text.size() == 32) {
        for (const char c : text) {
            if (hex_value(c) < 0) return std::nullopt;
        }
        return hyphenate(ascii_lower(text));
    }
    if (text.size() == 38 && text.front() == '{' && text.back() == '}')
        text = text.substr(1, 36);
    else if (text.starts_with("urn:uuid:"))
        text.remove_prefix(9);
    if (!is_uuid_text(text)) return std::nullopt;
    return ascii_lower(text);
}
