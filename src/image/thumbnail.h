#pragma once

#include <cstdint>
#include <string_view>

#include "image/image.h"

/// A picture file, shrunk or enlarged to fit a square of `side` pixels. Holds a PictureSlot meanwhile. Throws
/// what decode_image_limited throws.
Image draw_thumbnail(std::string_view picture, std::uint64_t pixel_cap, std::uint32_t side);

/// The same of a picture that is decoded already.
Image draw_thumbnail(const Image& picture, std::uint32_t side);
