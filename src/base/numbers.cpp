#include "base/numbers.h"

#include <charconv>

std::optional<std::uint64_t> parse_unsigned(std::string_view text)
{
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}
