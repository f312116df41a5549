#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "image/formats.h"

/// The device-independent bitmap that lies in BMP files and, with twice the height, in icons.
struct Dib {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    bool top_down = false;
    int bits = 0; // per pixel
    std::uint32_t compression = 0;
    std::array<std::uint32_t, 4> masks{}; // red, green, blue, alpha within a pixel of 16 or 32 bits
    std::size_t palette = 0; // offsets from the start of the bitmap's header
    int palette_entry_size = 4;
    std::size_t pixels = 0; // where they begin unless the file says otherwise
};

/// `bytes` begin with the bitmap's header. Throws InternalError for what is no bitmap.
Dib read_dib(std::string_view bytes);

/// `pixels` is the offset of the pixels within `bytes`.
void decode_dib(std::string_view bytes, const Dib& dib, std::size_t pixels, RowTarget target);

/// The size of one row in the file, for rows that are not compressed.
constexpr std::size_t dib_row_size(std::uint32_t width, int bits)
{
    return (std::size_t(width) * bits + 31) / 32 * 4;
}
