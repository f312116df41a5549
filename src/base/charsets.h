#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The text in UTF-8; nothing when the character set is unknown. Bytes that are none of its characters become
/// U+FFFD.
std::optional<std::string> text_in_charset(std::string_view bytes, const std::string& charset);

/// What stands in a text file, in UTF-8. A byte order mark tells its character set; without one it is UTF-8,
/// or GB18030 when most of what is not English is no UTF-8. The file may be cut off anywhere.
std::string text_of_file(std::string_view bytes);
