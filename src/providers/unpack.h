#pragma once

#include <cstdint>
#include <string>

/// An answer that begins as gzip, unpacked; any other one as it is. Some servers compress unasked, with or
/// without saying so. Throws CallError as http::send does: `too_large` beyond `most_bytes`, `broken_off` for
/// a damaged one.
std::string unpack_answer(std::string bytes, std::uint64_t most_bytes);
