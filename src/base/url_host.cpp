#include "base/url_host.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <memory>
#include <vector>

#include <arpa/inet.h>
#include <unicode/bytestream.h>
#include <unicode/idna.h>

#include "base/text.h"
#include "base/url.h"

namespace {

std::optional<std::string> parse_ipv6(const std::string& text)
{
    std::array<std::uint8_t, 16> bytes;
    if (text.find('\0') != std::string::npos) return std::nullopt;
    if (inet_pton(AF_INET6, text.c_str(), bytes.data()) != 1) return std::nullopt;

    std::array<int, 8> pieces;
    for (int i = 0; i < 8; ++i) pieces[i] = bytes[2 * i] << 8 | bytes[2 * i + 1];

    // The longest run of at least two zeros is left out; of equal ones the first.
    int run = 0, run_length = 1;
    for (int i = 0; i < 8; ++i) {
        int end = i;
        while (end < 8 && pieces[end] == 0) ++end;
        if (end - i > run_length) {
            run = i;
            run_length = end - i;
        }
        i = std::max(i, end);
    }

    std::string result = "[";
    for (int i = 0; i < 8; ++i) {
        if (run_length > 1 && i == run) {
            result += i == 0 ? "::" : ":";
            i += run_length - 1;
            continue;
        }
        char digits[4];
        result.append(digits, std::to_chars(digits, digits + 4, pieces[i], 16).ptr);
        if (i < 7) result += ':';
    }
    return result + ']';
}

/// A part of an IPv4 address: decimal, octal after "0", hexadecimal after "0x".
std::optional<std::uint64_t> parse_ipv4_part(std::string_view text)
{
    if (text.empty()) return std::nullopt;
    int base = 10;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        base = 16;
        text.remove_prefix(2);
    } else if (text.size() > 1 && text[0] == '0') {
        base = 8;
        text.remove_prefix(1);
    }
    if (text.empty()) return 0;
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (end != text.data() + text.size() || error == std::errc::invalid_argument) return std::nullopt;
    return error == std::errc() ? number : UINT64_MAX;
}

std::optional<std::string> parse_ipv4(const std::vector<std::string_view>& parts)
{
    if (parts.size() > 4) return std::nullopt;
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        // The last part fills all bytes that are left.
        const std::size_t bits = i + 1 == parts.size() ? 8 * (4 - i) : 8;
        const auto number = parse_ipv4_part(parts[i]);
        if (!number || *number >> bits) return std::nullopt;
        address = address << bits | *number;
    }
    std::string result;
    for (int shift = 24; shift >= 0; shift -= 8) {
        result += std::to_string(address >> shift & 255);
        if (shift) result += '.';
    }
    return result;
}

std::optional<std::string> name_to_ascii(const std::string& name)
{
    const std::string lower = ascii_lower(name);
    const bool plain = std::none_of(name.begin(), name.end(), [](char c) { return c & 0x80; });
    if (plain && lower.find("xn--") == std::string::npos) return lower;

    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<icu::IDNA> idna(icu::IDNA::createUTS46Instance(
        UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, error));
    if (U_FAILURE(error)) return std::nullopt;
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    icu::IDNAInfo info;
    idna->nameToASCII_UTF8({name.data(), static_cast<std::int32_t>(name.size())}, sink, info, error);

    constexpr std::uint32_t allowed = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG
        | UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN | UIDNA_ERROR_TRAILING_HYPHEN
        | UIDNA_ERROR_HYPHEN_3_4;
    if (U_FAILURE(error) || info.getErrors() & ~allowed) return std::nullopt;
    return result;
}

bool is_forbidden_in_name(char c)
{
    return static_cast<unsigned char>(c) <= ' ' || c == 0x7F
        || std::string_view("#/:<>?@[\\]^|%").find(c) != std::string_view::npos;
}

}

std::optional<std::string> parse_url_host(std::string_view text)
{
    if (text.starts_with('[')) {
        if (!text.ends_with(']')) return std::nullopt;
        return parse_ipv6(std::string(text.substr(1, text.size() - 2)));
    }
    const auto name = name_to_ascii(make_valid_utf8(percent_decode(text)));
    if (!name || name->empty() || std::any_of(name->begin(), name->end(), is_forbidden_in_name)) {
        return std::nullopt;
    }

    std::vector<std::string_view> parts = split(*name, '.');
    if (parts.size() > 1 && parts.back().empty()) parts.pop_back();
    const std::string_view last = parts.back();
    const bool digits_only = !last.empty() && last.find_first_not_of("0123456789") == std::string_view::npos;
    return digits_only || parse_ipv4_part(last) ? parse_ipv4(parts) : name;
}

bool is_loopback_host(std::string_view host)
{
    const bool is_ipv4 = host.find_first_not_of("0123456789.") == std::string_view::npos;
    return host == "localhost" || host == "[::1]" || (is_ipv4 && host.starts_with("127."));
}

bool is_host_below(std::string_view host, std::string_view domain)
{
    return host == domain || host.ends_with(std::string(".").append(domain));
}
