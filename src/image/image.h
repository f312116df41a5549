#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

/// 8-bit RGBA pixels, row by row from the top, alpha not multiplied in. Can be large (80 million
/// pixels are 320 MB), so copies are made by copy() only.
class Image {
public:
    Image() = default;
    /// The pixels are not set.
    Image(std::uint32_t width, std::uint32_t height);
    /// Every pixel is of one colour, 0xRRGGBBAA.
    Image(std::uint32_t width, std::uint32_t height, std::uint32_t rgba_colour);

    std::uint32_t width() const { return width_; }
    std::uint32_t height() const { return height_; }
    std::size_t pixel_count() const { return std::size_t(width_) * height_; }
    bool empty() const { return pixel_count() == 0; }

    std::uint8_t* row(std::uint32_t y) { return pixels_.get() + std::size_t(y) * width_ * 4; }
    const std::uint8_t* row(std::uint32_t y) const { return pixels_.get() + std::size_t(y) * width_ * 4; }
    std::uint8_t* at(std::uint32_t x, std::uint32_t y) { return row(y) + std::size_t(x) * 4; }
    const std::uint8_t* at(std::uint32_t x, std::uint32_t y) const { return row(y) + std::size_t(x) * 4; }
    std::span<std::uint8_t> bytes() { return {pixels_.get(), pixel_count() * 4}; }
    std::span<const std::uint8_t> bytes() const { return {pixels_.get(), pixel_count() * 4}; }

    Image copy() const;

private:
    std::uint32_t width_ = 0;
    std::uint32_t height_ = 0;
    std::unique_ptr<std::uint8_t[]> pixels_;
};

/// One byte for each pixel, row by row from the top: a mask, where 255 means fully selected.
struct GreyImage {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::vector<std::uint8_t> values;

    GreyImage() = default;
    GreyImage(std::uint32_t width, std::uint32_t height, std::uint8_t value = 0);

    std::uint8_t* row(std::uint32_t y) { return values.data() + std::size_t(y) * width; }
    const std::uint8_t* row(std::uint32_t y) const { return values.data() + std::size_t(y) * width; }
};
