#pragma once

#include <algorithm>
#include <cstdint>
#include <random>

#include "base/parallel.h"
#include "image/resample.h"

/// A picture that compresses like a photograph: soft shapes of many sizes and a little noise.
inline Image photograph(std::uint32_t width, std::uint32_t height)
{
    std::mt19937 random(7);
    Image picture(width, height, 0x808080FF);
    for (const std::uint32_t cell : {700u, 90u, 12u}) {
        Image shapes(width / cell + 2, height / cell + 2);
        for (std::uint8_t& value : shapes.bytes()) value = std::uint8_t(random());
        const Image layer = resample(shapes, width, height, Filter::triangle);
        const int strength = cell == 700 ? 160 : cell == 90 ? 60 : 16;
        run_in_parallel(height, 16, [&](std::size_t begin, std::size_t end) {
            std::minstd_rand noise(std::uint32_t(begin + 1));
            for (std::size_t y = begin; y < end; ++y) {
                std::uint8_t* to = picture.row(std::uint32_t(y));
                const std::uint8_t* from = layer.row(std::uint32_t(y));
                for (std::size_t i = 0; i < std::size_t(width) * 4; ++i) {
                    if (i % 4 == 3) continue;
                    const int grain = cell == 12 ? int(noise() >> 8 & 3) : 0;
                    to[i]
                        = std::uint8_t(std::clamp(to[i] + (from[i] - 128) * strength / 256 + grain, 0, 255));
                }
            }
        });
    }
    return picture;
}
