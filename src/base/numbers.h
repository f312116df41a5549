#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

/// A whole number written in decimal digits, with or without a "+" before them. Nothing for all other texts
/// and for numbers that do not fit.
std::optional<std::uint64_t> parse_unsigned(std::string_view text);
