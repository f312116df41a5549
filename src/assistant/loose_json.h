#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "base/json.h"

/// JSON as language models write it: with line breaks inside texts, with comments and with commas too many.

struct LooseObject {
    Json value;
    std::size_t size; // of its text, in bytes
};

/// The object with which `text` begins, whatever follows; nothing when there is none or it does not end.
std::optional<LooseObject> read_loose_object(std::string_view text);

/// Turns a number that was written as a text into one. False for everything that is no number.
bool make_number(Json& value);
