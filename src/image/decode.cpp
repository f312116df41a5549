#include "image/decode.h"

#include <utility>
#include <vector>

#include "base/error.h"
#include "image/draw.h"
#include "image/formats.h"
#include "image/orientation.h"

namespace {

constexpr const ImageFormat* formats[]
    = {&png_format, &jpeg_format, &webp_format, &gif_format, &tiff_format, &bmp_format, &ico_format};

const ImageFormat* find_format(std::string_view bytes)
{
    for (const ImageFormat* format : formats) {
        if (format->matches(bytes)) return format;
    }
    return nullptr;
}

/// The libraries tell in English what is wrong with a picture.
template <class Step>
auto read_picture(const Step& step)
{
    try {
        return step();
    } catch (const InternalError& error) {
        if (error.message() == bad_size_text) throw;
        throw InternalError("图片已损坏，或其格式不受支持", LogText{error.full_text()});
    }
}

struct Opened {
    const ImageFormat& format;
    ImageHeader header;

    ImageSize upright_size() const
    {
        return is_quarter_turn(header.orientation) ? ImageSize{header.height, header.width}
                                                   : ImageSize{header.width, header.height};
    }
};

Opened open_image(std::string_view bytes, std::uint64_t pixel_cap)
{
    const ImageFormat* format = find_format(bytes);
    if (!format) throw InternalError("无法识别图片格式");
    const ImageHeader header = read_picture([&] { return format->read_header(bytes); });
    const std::uint64_t pixels = std::uint64_t(header.width) * header.height;
    if (pixels == 0 || pixels > pixel_cap) throw InternalError(bad_size_text);
    return {*format, header};
}

Image decode(const ImageFormat& format, std::string_view bytes, const ImageHeader& header,
    std::uint32_t first_row = 0, std::uint32_t end_row = UINT32_MAX)
{
    Image image(header.width, header.height);
    read_picture([&] {
        format.decode(bytes, header, {image.row(0), std::size_t(header.width) * 4, first_row, end_row});
    });
    return make_upright(std::move(image), header.orientation);
}

}

Image decode_image_limited(std::string_view bytes, std::uint64_t pixel_cap)
{
    const auto [format, header] = open_image(bytes, pixel_cap);
    return decode(format, bytes, header);
}

Image decode_image_part(
    std::string_view bytes, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height)
{
    const auto [format, header] = open_image(bytes, large_pixel_cap);
    const bool is_upright = header.orientation == 1;
    const Image image
        = decode(format, bytes, header, is_upright ? y : 0, is_upright ? y + height : UINT32_MAX);
    return crop(image, x, y, width, height);
}

Image decode_image_for(std::string_view bytes, std::uint64_t pixel_cap, std::uint32_t side)
{
    const auto [format, header] = open_image(bytes, pixel_cap);
    return decode(format, bytes, format.shrink ? format.shrink(header, side) : header);
}

ImageSize read_image_size(std::string_view bytes, std::uint64_t pixel_cap)
{
    return open_image(bytes, pixel_cap).upright_size();
}

ImageSize check_image_decodes(std::string_view bytes, std::uint64_t pixel_cap)
{
    const Opened image = open_image(bytes, pixel_cap);
    std::vector<std::uint8_t> row(std::size_t(image.header.width) * 4);
    read_picture([&] { image.format.decode(bytes, image.header, {row.data(), 0}); });
    return image.upright_size();
}

std::string_view image_media_type(std::string_view bytes)
{
    const ImageFormat* format = find_format(bytes);
    return format ? format->media_type : std::string_view();
}
