#pragma once

#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

/// Without Unicode white space (U+3000 included) at both ends. A view into `text`.
std::string_view trim(std::string_view text);

/// Without any `unwanted` at the end. A view into `text`.
std::string_view trim_end(std::string_view text, char unwanted);

/// A letter or digit of ASCII.
constexpr bool is_alphanumeric(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

/// Only the letters A to Z change.
std::string ascii_lower(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right);

/// The full Unicode lower-case mapping.
std::string unicode_lower(std::string_view text);

/// The number of characters, counted as Unicode code points.
std::size_t count_code_points(std::string_view text);

/// The first `count` code points.
std::string_view first_code_points(std::string_view text, std::size_t count);

/// The same text with every broken UTF-8 sequence replaced by U+FFFD. Foreign text passes through
/// here before it enters a JSON value.
std::string make_valid_utf8(std::string text);

/// True when one of the characters U+0000 to U+001F or U+007F to U+009F is in it. For valid UTF-8.
bool has_control_characters(std::string_view text);

/// The pieces between separators, empty ones included.
std::vector<std::string_view> split(std::string_view text, char separator);

/// The pieces between runs of Unicode white space, without empty ones.
std::vector<std::string_view> split_words(std::string_view text);

bool contains_any(std::string_view text, std::initializer_list<std::string_view> parts);

/// Every occurrence of `from` replaced.
std::string replace_all(std::string text, std::string_view from, std::string_view to);
