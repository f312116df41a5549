#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "image/formats.h"

/// How encode_png divides a picture: every strip of rows lies in an IDAT chunk of its own, is compressed
/// without regard to the others and begins with a row that does not refer to the one above. One more IDAT
/// chunk holds the checksum. To other programs this is a PNG like any other; this one reads it on several
/// threads.

constexpr std::uint32_t png_rows_per_strip(std::size_t row_size)
{
    return std::uint32_t(std::max<std::size_t>(1, (std::size_t(1) << 20) / row_size));
}

/// Decodes an 8-bit RGBA picture that is divided so. Returns false, with any pixels in the target, for all
/// other files and for damaged ones.
bool decode_png_strips(std::string_view png, const ImageHeader& header, RowTarget target);
