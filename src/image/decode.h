#pragma once

#include <cstdint>
#include <string_view>

#include "image/image.h"

/// The most pixels of a picture. The page reads the same file.
inline constexpr std::uint64_t large_pixel_cap =
#include "image/largest_picture.json"
    ;

struct ImageSize {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

/// PNG, JPEG, WebP, GIF (first frame), TIFF, BMP or ICO, recognised by content, as an upright picture.
/// A picture beyond the cap is refused from its header alone: "图片像素过大或尺寸无效". Throws
/// InternalError.
Image decode_image_limited(std::string_view bytes, std::uint64_t pixel_cap = large_pixel_cap);

/// The part of such a picture that begins at (x, y), and must lie inside it. Of a large PNG file that this
/// program has written only the strips with that part are read.
Image decode_image_part(
    std::string_view bytes, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height);

/// The same for a picture whose longer side is to become `side`: it may come smaller than it is stored, but
/// not smaller than that.
Image decode_image_for(std::string_view bytes, std::uint64_t pixel_cap, std::uint32_t side);

/// The size that decode_image_limited would give, from the header, with the same refusals.
ImageSize read_image_size(std::string_view bytes, std::uint64_t pixel_cap = large_pixel_cap);

/// Proves that the whole picture decodes, a strip at a time where the format allows it, and returns its
/// upright size. Same refusals.
ImageSize check_image_decodes(std::string_view bytes, std::uint64_t pixel_cap = large_pixel_cap);

/// "image/png" and so on by the first bytes; empty when unknown.
std::string_view image_media_type(std::string_view bytes);
