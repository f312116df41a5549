#pragma once

#include <cstdint>

#include "image/image.h"

enum class Filter { nearest, triangle, lanczos3, area };

/// Exactly the asked size. The filter widens when shrinking, its weights sum to 1, and all four channels
/// are treated alike.
Image resample(const Image& source, std::uint32_t width, std::uint32_t height, Filter filter);

/// The largest size within the box with the same proportions, enlarged or shrunk to meet it.
struct FittedSize {
    std::uint32_t width;
    std::uint32_t height;
};
FittedSize fit_within(
    std::uint32_t width, std::uint32_t height, std::uint32_t box_width, std::uint32_t box_height);
