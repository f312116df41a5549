#pragma once

#include <cstddef>

/// The longest prompt that services take, and the longest text that they speak, in characters. The page reads
/// the same file.
inline constexpr std::size_t longest_prompt =
#include "models/longest_prompt.json"
    ;
