#include "image/image.h"

#include <algorithm>
#include <cstring>

#include <sys/mman.h>

#include "base/parallel.h"

namespace {

/// A large picture touches tens of thousands of pages for the first time; with large ones that takes a
/// fraction of the time. Only a hint, so its failure does not matter.
void prefer_large_pages(std::uint8_t* memory, std::size_t size)
{
    constexpr std::uintptr_t page = 2 << 20;
    const auto address = reinterpret_cast<std::uintptr_t>(memory);
    const std::uintptr_t begin = (address + page - 1) / page * page;
    const std::uintptr_t end = (address + size) / page * page;
    if (begin < end) madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}

Image::Image(std::uint32_t width, std::uint32_t height)
    : width_(width)
    , height_(height)
    , pixels_(new std::uint8_t[std::size_t(width) * height * 4])
{
    prefer_large_pages(pixels_.get(), pixel_count() * 4);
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

GreyImage::GreyImage(std::uint32_t width, std::uint32_t height, std::uint8_t value)
    : width(width)
    , height(height)
{
    const std::size_t size = std::size_t(width) * height;
    values.reserve(size);
    prefer_large_pages(values.data(), size);
    values.assign(size, value);
}
