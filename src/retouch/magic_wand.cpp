#include "retouch/magic_wand.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/parallel.h"
#include "image/decode.h"

namespace {

constexpr std::uint32_t smallest_side = 16;

/// 1 for every pixel whose colour is close enough.
GreyImage find_similar(const Image& image, const std::uint8_t* colour, int tolerance)
{
    GreyImage similar(image.width(), image.height());
    run_in_parallel(image.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            const std::uint8_t* pixel = image.row(y);
            std::uint8_t* output = similar.row(y);
            for (std::size_t x = 0; x < image.width(); ++x, pixel += 4) {
                output[x] = std::abs(pixel[0] - colour[0]) <= tolerance
                    && std::abs(pixel[1] - colour[1]) <= tolerance
                    && std::abs(pixel[2] - colour[2]) <= tolerance;
            }
        }
    });
    return similar;
}

/// The grain of a camera leaves holes of a few pixels. Hairs and wires are longer, and stay out.
void fill_specks(SelectionMask& mask)
{
    constexpr std::size_t largest = 4;
    using Place = std::pair<std::int64_t, std::int64_t>;
    const auto is_hole = [&](const Place& place) {
        const auto [x, y] = place;
        return x >= 0 && y >= 0 && x < mask.width && y < mask.height && mask.row(std::uint32_t(y))[x] == 0;
    };
    std::vector<Place> hole;
    for (std::int64_t y = 0; y < mask.height; ++y) {
        for (std::int64_t x = 0; x < mask.width; ++x) {
            // Each hole is looked at from its first pixel.
            if (!is_hole({x, y}) || is_hole({x - 1, y}) || is_hole({x - 1, y - 1}) || is_hole({x, y - 1})
                || is_hole({x + 1, y - 1})) {
                continue;
            }
            hole.assign(1, {x, y});
            for (std::size_t at = 0; at < hole.size() && hole.size() <= largest; ++at) {
                const auto [from_x, from_y] = hole[at];
                for (const std::int64_t dy : {-1, 0, 1}) {
                    for (const std::int64_t dx : {-1, 0, 1}) {
                        const Place next{from_x + dx, from_y + dy};
                        if (is_hole(next) && std::ranges::find(hole, next) == hole.end())
                            hole.push_back(next);
                    }
                }
            }
            if (hole.size() > largest) continue;
            for (const auto& [filled_x, filled_y] : hole) mask.row(std::uint32_t(filled_y))[filled_x] = 255;
        }
    }
}

}

SelectionMask magic_wand_fill(const Image& image, std::uint32_t x, std::uint32_t y, std::uint8_t tolerance,
    bool subtract, SelectionMask mask)
{
    const std::uint32_t width = image.width(), height = image.height();
    if (x >= width || y >= height || width < smallest_side || height < smallest_side || mask.width != width
        || mask.height != height || image.pixel_count() > large_pixel_cap) {
        throw InternalError("魔棒参数无效");
    }

    // Whole runs of a row are filled at once and crossed out. Each leaves one place to go on from for every
    // run that touches it from above or below.
    GreyImage open = find_similar(image, image.at(x, y), tolerance);
    std::vector<std::pair<std::uint32_t, std::uint32_t>> places{{x, y}};
    while (!places.empty()) {
        const auto [column, line] = places.back();
        places.pop_back();
        std::uint8_t* row = open.row(line);
        if (!row[column]) continue;
        const auto* before = static_cast<std::uint8_t*>(memrchr(row, 0, column));
        const auto* after = static_cast<std::uint8_t*>(std::memchr(row + column, 0, width - column));
        const std::size_t begin = before ? before - row + 1 : 0;
        const std::size_t end = after ? after - row : width;
        std::memset(row + begin, 0, end - begin);
        std::memset(mask.row(line) + begin, subtract ? 0 : 255, end - begin);

        for (const std::uint32_t next : {line - 1, line + 1}) {
            if (next >= height) continue; // line - 1 wraps around above the first row
            const std::uint8_t* neighbours = open.row(next);
            for (std::size_t i = begin; i < end; ++i) {
                if (neighbours[i] && (i == begin || !neighbours[i - 1])) places.emplace_back(i, next);
            }
        }
    }
    if (!subtract) fill_specks(mask);
    return mask;
}
