#include "image/image.h"

#include <algorithm>
#include <cstring>

#include "base/parallel.h"

Image::Image(std::uint32_t width, std::uint32_t height)
    : width_(width)
    , height_(height)
    , pixels_(new std::uint8_t[std::size_t(width) * height * 4])
{
}

Image::Image(std::uint32_t width, std::uint32_t height, std::uint32_t rgba_colour)
    : Image(width, height)
{
    const std::uint8_t colour[4] = {std::uint8_t(rgba_colour >> 24), std::uint8_t(rgba_colour >> 16),
        std::uint8_t(rgba_colour >> 8), std::uint8_t(rgba_colour)};
    for (std::size_t i = 0; i < pixel_count(); ++i) std::memcpy(&pixels_[i * 4], colour, 4);
}

Image Image::copy() const
{
    Image copy(width_, height_);
    const std::size_t size = pixel_count() * 4;
    run_in_parallel(size, 1 << 22, [&](std::size_t begin, std::size_t end) {
        std::memcpy(&copy.pixels_[begin], &pixels_[begin], end - begin);
    });
    return copy;
}
