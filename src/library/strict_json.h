#pragma once

#include <string_view>

#include "base/json.h"

/// JSON that other installations may have written. Unlike parse_json, this takes neither a byte-order mark
/// nor a NUL byte, and it notices keys that an object has twice.
struct StrictJson {
    Json value;
    bool has_repeated_keys = false;
};

/// Throws InternalError.
StrictJson parse_strict_json(std::string_view text);
