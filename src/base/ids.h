#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// Bytes from the operating system's secure source.
std::string random_bytes(std::size_t count);

/// A new UUID version 4, lower case with hyphens.
std::string new_uuid();

/// True for the form with 36 characters and hyphens, in either case: the form of all stored ids.
bool is_uuid_text(std::string_view text);

/// Reads every written form of a UUID (hyphenated, 32 digits, in braces, with "urn:uuid:") and
/// returns its hyphenated lower-case form; nothing when it is none.
std::optional<std::string> parse_uuid(std::string_view text);
