/*
 * Works out the sizes of an expansion, in the picture's own pixels and in a working size within
 * fixed limits. Both functions read the same four offsets and throw before returning anything
 * unusable. The working size scales the source first and then the margins with it, so their
 * proportions agree up to rounding.
 */
#include "retouch/outpaint_frame.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "image/decode.h"

namespace {

constexpr std::uint32_t largest_offset = 4096;

// The limits of the out-painting service.
constexpr double shortest_side = 512;
// Holds for the scaled source alone; with its margins a side can come close to four times as much.
constexpr double longest_side = 4096;
constexpr double largest_ratio = 4;

}

OutpaintFrame validate_outpaint_offsets(std::uint32_t width, std::uint32_t height, const Json& offsets)
{
    // Kept in 64 bits so that the sums below can't wrap before they are checked.
    const std::uint64_t left = require_u32_field(offsets, "left");
    const std::uint64_t right = require_u32_field(offsets, "right");
    const std::uint64_t top = require_u32_field(offsets, "top");
    const std::uint64_t bottom = require_u32_field(offsets, "bottom");
    const std::uint64_t largest = std::max({left, right, top, bottom});
    if (largest == 0 || largest > largest_offset) {
        throw InternalError("请先扩展至少一边，单边最多 4096 像素");
    }
    const std::uint64_t frame_width = width + left + right;
    const std::uint64_t frame_height = height + top + bottom;
    if (frame_width > UINT32_MAX || frame_height > UINT32_MAX) throw InternalError("扩图范围无效");
    // Both factors fit in 32 bits by now, so the product can't overflow.
    if (frame_width * frame_height > large_pixel_cap) throw InternalError("扩图后的像素总量过大");
    return {std::uint32_t(frame_width), std::uint32_t(frame_height), std::uint32_t(left), std::uint32_t(top)};
}

Json build_outpaint_geometry(std::uint32_t width, std::uint32_t height, const Json& offsets)
{
    const double shorter = std::min(width, height);
    const double longer = std::max(width, height);
    // Shrinks a source longer than 4096, but the shorter side must reach 512 and wins if the two
    // conflict. 300 × 200 becomes 768 × 512, and 8000 × 1000 becomes 4096 × 512. Anything longer
    // than 8:1 ends up above 4096 and is refused below.
    const double scale = std::max(shortest_side / shorter, std::min(longest_side / longer, 1.0));
    const double source_width = std::min(std::round(scale * width), double(UINT32_MAX));
    const double source_height = std::min(std::round(scale * height), double(UINT32_MAX));

    // With the factors of the rounded size, so that the margins fit the source exactly.
    const auto scaled = [&](const char* key, double factor) {
        const std::uint32_t offset = require_u32_field(offsets, key);
        // A margin that was asked for keeps at least one pixel: 1 pixel at a factor of 0.25 would
        // otherwise vanish.
        return offset == 0 ? 0.0 : std::max(1.0, std::round(factor * offset));
    };
    const double left = scaled("left", source_width / width);
    const double right = scaled("right", source_width / width);
    const double top = scaled("top", source_height / height);
    const double bottom = scaled("bottom", source_height / height);

    if (source_width > longest_side || source_height > longest_side || left + right >= 3 * source_width
        || top + bottom >= 3 * source_height) {
        throw InternalError("每个方向的总扩展范围需小于原图对应边长的 3 倍，原图长短边比例不能超过 8:1");
    }
    const double ratio = (left + source_width + right) / (top + source_height + bottom);
    // Tests both orientations, with exactly 4:1 still allowed: a source of 768 × 512 may grow by
    // 1280 in width, to 2048 × 512.
    if (std::max(ratio, 1 / ratio) > largest_ratio) {
        throw InternalError("扩图结果的长短边比例不能超过 4:1，请同时增加另一方向的范围");
    }
    const auto whole = [](double value) { return std::uint32_t(value); };
    return {{"version", 1}, {"sourceWidth", whole(source_width)}, {"sourceHeight", whole(source_height)},
        {"offsets",
            {{"left", whole(left)}, {"right", whole(right)}, {"top", whole(top)},
                {"bottom", whole(bottom)}}}};
}
