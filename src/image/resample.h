#pragma once

#include <cstdint>

#include "image/image.h"

/// `area` averages what falls on each new pixel where the picture shrinks, and is `triangle` where it grows.
enum class Filter { nearest, triangle, lanczos3, area };

/// Exactly the asked size. The filter widens when shrinking, and its weights sum to 1. Colours count as much
/// as they can be seen, so that what lies hidden around a cut-out leaves no rim.
Image resample(const Image& source, std::uint32_t width, std::uint32_t height, Filter filter);

/// The same as Filter::nearest, for masks.
GreyImage resample_nearest(const GreyImage& source, std::uint32_t width, std::uint32_t height);

/// The largest size within the box with the same proportions, enlarged or shrunk to meet it.
struct FittedSize {
    std::uint32_t width;
    std::uint32_t height;
};
FittedSize fit_within(
    std::uint32_t width, std::uint32_t height, std::uint32_t box_width, std::uint32_t box_height);
