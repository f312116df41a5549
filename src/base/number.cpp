#include "base/number.h"

#include <charconv>
#include <iterator>

namespace {

template <class Number>
std::optional<Number> parse(std::string_view text)
{
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return std::nullopt;
    }
    Number number;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stop != end) return std::nullopt;
    return number;
}

}

std::optional<std::uint64_t> parse_u64(std::string_view text)
{
    return parse<std::uint64_t>(text);
}

std::optional<std::uint32_t> parse_u32_text(std::string_view text)
{
    return parse<std::uint32_t>(text);
}

std::optional<std::int64_t> parse_i64(std::string_view text)
{
    return parse<std::int64_t>(text);
}

std::optional<double> parse_decimal(std::string_view text)
{
    return parse<double>(text);
}

std::string decimal_text(double number)
{
    char text[400]; // the smallest numbers have some 340 digits
    const auto end = std::to_chars(text, std::end(text), number, std::chars_format::fixed).ptr;
    return {text, end};
}
