#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Decimal digits behind at most one "+". Nothing for any other text and for a number that is too large.
std::optional<std::uint64_t> parse_u64(std::string_view text);
std::optional<std::uint32_t> parse_u32_text(std::string_view text);
/// The same behind at most one "+" or "-".
std::optional<std::int64_t> parse_i64(std::string_view text);

/// A decimal number with or without a sign, fraction and exponent, whatever the locale.
std::optional<double> parse_decimal(std::string_view text);

/// The fewest digits that read back as the same number, never with an exponent: "1.5", "2", "0.0000001". The
/// number is finite.
std::string decimal_text(double number);
