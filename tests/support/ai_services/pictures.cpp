#include "pictures.h"

#include <algorithm>
#include <functional>
#include <random>

#include "base/number.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/resample.h"

std::string paint_picture(std::string_view prompt, std::string_view size)
{
    const std::size_t middle = std::min(size.find_first_of("x*"), size.size());
    const auto width = parse_u32_text(size.substr(0, middle));
    const auto height = parse_u32_text(size.substr(std::min(middle + 1, size.size())));

    std::minstd_rand random(std::uint32_t(std::hash<std::string_view>()(prompt)));
    Image colours(3, 3);
    for (std::uint32_t y = 0; y < 3; ++y) {
        for (std::uint32_t x = 0; x < 3; ++x) {
            std::generate_n(colours.at(x, y), 3, [&] { return std::uint8_t(110 + random() % 140); });
            colours.at(x, y)[3] = 255;
        }
    }
    return encode_png(resample(colours, width.value_or(1024), height.value_or(1024), Filter::triangle));
}

std::string mirror_picture(std::string_view bytes)
{
    Image picture = decode_image_limited(bytes, large_pixel_cap);
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        for (std::uint32_t left = 0, right = picture.width() - 1; left < right; ++left, --right) {
            std::swap_ranges(picture.at(left, y), picture.at(left, y) + 4, picture.at(right, y));
        }
    }
    return encode_png(picture);
}
