#pragma once

#include <cstdint>

#include "image/image.h"

/// The part must lie inside the picture.
Image crop(const Image& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);
GreyImage crop(
    const GreyImage& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);

/// Draws `layer` over `target`, its top left corner at (x, y). What lies outside is left out.
void draw_over(Image& target, const Image& layer, std::int64_t x, std::int64_t y);
