#pragma once

#include <cstdint>

#include "image/image.h"

/// The part must lie inside the picture.
Image crop(const Image& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);
GreyImage crop(
    const GreyImage& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);

/// Draws `layer` over `target`, its top left corner at (x, y). What lies outside is left out.
void draw_over(Image& target, const Image& layer, std::int64_t x, std::int64_t y);

/// Gives white to all that is fully transparent. Cut-outs hold their old ground there: whatever drops
/// transparency would show it, and it makes files six times as large.
void whiten_hidden(Image& picture);

/// Draws one colour over one pixel. A coverage of 0 leaves the pixel, 1 replaces it; the colour's own alpha
/// does not count.
void draw_pixel(std::uint8_t* target, const std::uint8_t* colour, double coverage);

/// Puts another pixel in the place of one, a part of it: 0 leaves the pixel, 1 replaces it, also by a
/// see-through one.
void mix_pixel(std::uint8_t* target, const std::uint8_t* other, double share);

/// Rounds half away from zero and keeps within a byte.
constexpr std::uint8_t to_byte(double value)
{
    return value <= 0 ? 0 : value >= 255 ? 255 : std::uint8_t(value + 0.5);
}
