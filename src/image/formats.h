#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "image/image.h"

/// What the decoders of the single formats offer to decode.cpp. All of them throw InternalError for
/// damaged and for cut-off data.

/// For pictures without pixels or with too many.
inline constexpr const char* bad_size_text = "图片像素过大或尺寸无效";

struct ImageHeader {
    std::uint32_t width = 0; // as stored, before the orientation is applied
    std::uint32_t height = 0;
    int orientation = 1; // as in EXIF: 1 to 8
};

/// Where a decoder writes its rows. With a stride of 0 they all land in the same place: for checks that
/// keep no pixels.
struct RowTarget {
    std::uint8_t* pixels;
    std::size_t stride;
    /// All others may be left out.
    std::uint32_t first_row = 0, end_row = UINT32_MAX;

    std::uint8_t* row(std::uint32_t y) const { return pixels + y * stride; }
    bool keeps_rows() const { return stride != 0; }
};

/// For decoders that want room for the whole picture even when nothing is kept: `room` then provides it.
inline RowTarget whole_picture(RowTarget target, const ImageHeader& header, Image& room)
{
    if (target.keeps_rows()) return target;
    room = Image(header.width, header.height);
    return {room.row(0), std::size_t(header.width) * 4};
}

struct ImageFormat {
    std::string_view media_type;
    bool (*matches)(std::string_view bytes);
    ImageHeader (*read_header)(std::string_view bytes);
    /// Writes every pixel as 8-bit RGBA, not yet turned. `header` is what read_header gave.
    void (*decode)(std::string_view bytes, const ImageHeader& header, RowTarget target);
    /// For formats that give a smaller picture in less time: the header of the smallest one whose longer side
    /// is not below `side`. `decode` takes it as well.
    ImageHeader (*shrink)(const ImageHeader& header, std::uint32_t side) = nullptr;
};

extern const ImageFormat png_format;
extern const ImageFormat jpeg_format;
extern const ImageFormat webp_format;
extern const ImageFormat gif_format;
extern const ImageFormat tiff_format;
extern const ImageFormat bmp_format;
extern const ImageFormat ico_format;
