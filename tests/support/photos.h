#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "image/encode.h"

namespace support {

/// A photo as cameras deliver it, a JPEG full of grain. Its colours tell the place: the further right, the
/// more red, and the further down, the more green.
inline std::string make_photo(std::uint32_t width, std::uint32_t height)
{
    constexpr std::uint32_t steps = 64, different_rows = 8;
    Image photo(width, height);
    std::uint32_t random = 1;
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint32_t step = y * steps / height, begin = (step * height + steps - 1) / steps;
        if (y - begin >= different_rows) {
            std::copy_n(photo.row(y - different_rows), std::size_t(width) * 4, photo.row(y));
            continue;
        }
        std::uint8_t* pixel = photo.row(y);
        for (std::uint32_t x = 0; x < width; ++x, pixel += 4) {
            random = random * 1664525 + 1013904223;
            const auto grain = [&](int shift) { return random >> shift & 31; };
            pixel[0] = std::uint8_t(50 + x * 150 / width + grain(27));
            pixel[1] = std::uint8_t(50 + step * 150 / steps + grain(22));
            pixel[2] = std::uint8_t(90 + grain(17));
            pixel[3] = 255;
        }
    }
    return encode_jpeg(photo, 85);
}

}
