#include "image/draw.h"

#include <algorithm>
#include <cstring>

#include "base/parallel.h"

Image crop(const Image& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height)
{
    Image part(width, height);
    for (std::uint32_t row = 0; row < height; ++row) {
        std::memcpy(part.row(row), source.at(x, y + row), std::size_t(width) * 4);
    }
    return part;
}

GreyImage crop(
    const GreyImage& source, std::uint32_t x, std::uint32_t y, std::uint32_t width, std::uint32_t height)
{
    GreyImage part(width, height);
    for (std::uint32_t row = 0; row < height; ++row) {
        std::memcpy(part.row(row), source.row(y + row) + x, width);
    }
    return part;
}

void whiten_hidden(Image& picture)
{
    const auto bytes = picture.bytes();
    for (std::size_t i = 0; i < bytes.size(); i += 4) {
        if (bytes[i + 3] == 0) std::fill_n(&bytes[i], 3, 255);
    }
}

void draw_pixel(std::uint8_t* target, const std::uint8_t* colour, double coverage)
{
    if (coverage <= 0) return;
    const double below = target[3] / 255.0 * (1 - coverage);
    const double alpha = below + coverage;
    for (int i = 0; i < 3; ++i) target[i] = to_byte((target[i] * below + colour[i] * coverage) / alpha);
    target[3] = to_byte(alpha * 255);
}

void mix_pixel(std::uint8_t* target, const std::uint8_t* other, double share)
{
    if (share >= 1) {
        std::memcpy(target, other, 4);
        return;
    }
    const double over = other[3] * share, under = (1 - share) * target[3];
    const double alpha = over + under;
    for (int i = 0; i < 3; ++i) {
        target[i] = alpha > 0 ? to_byte((target[i] * under + other[i] * over) / alpha) : 0;
    }
    target[3] = to_byte(alpha);
}

void draw_over(Image& target, const Image& layer, std::int64_t x, std::int64_t y)
{
    const std::int64_t left = std::max<std::int64_t>(x, 0);
    const std::int64_t top = std::max<std::int64_t>(y, 0);
    const std::int64_t right = std::min<std::int64_t>(target.width(), x + layer.width());
    const std::int64_t bottom = std::min<std::int64_t>(target.height(), y + layer.height());
    if (left >= right || top >= bottom) return;
    run_in_parallel(std::size_t(bottom - top), 16, [&](std::size_t begin, std::size_t end) {
        for (std::int64_t row = top + std::int64_t(begin); row < top + std::int64_t(end); ++row) {
            const std::uint8_t* from = layer.at(std::uint32_t(left - x), std::uint32_t(row - y));
            std::uint8_t* to = target.at(std::uint32_t(left), std::uint32_t(row));
            for (std::int64_t i = left; i < right; ++i, from += 4, to += 4) {
                if (from[3] == 255) {
                    std::memcpy(to, from, 4);
                } else {
                    draw_pixel(to, from, from[3] / 255.0);
                }
            }
        }
    });
}
