/*
 * Measures how a painted frame differs in colour from the source it contains, and corrects the
 * whole frame. The overlap is summed up in a grid of blocks, from which come one gain and offset
 * per channel and a smooth map of what these leave over. That map fades out with the distance from
 * the source, while gain and offset reach every pixel. The source must lie wholly inside the
 * frame, because the grid addresses both pictures by its place without further checks.
 */
#include "retouch/outpaint_colours.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "base/parallel.h"
#include "image/draw.h"

namespace {

constexpr std::uint32_t max_blocks = 384; // along the longer side
// Fewer compared pixels than this leave the frame unchanged.
constexpr std::uint64_t least_pixels = 1024;
// Source pixels with a lower alpha are left out of the comparison.
constexpr int opaque_enough = 250;

using Channels = std::array<double, 3>;

/// What both pictures show in one square of the frame. Whole numbers, so that their order does not matter.
struct Block {
    std::uint64_t count = 0;
    std::array<std::uint64_t, 3> source{}, frame{};

    void add(const Block& other)
    {
        count += other.count;
        for (int i = 0; i < 3; ++i) {
            source[i] += other.source[i];
            frame[i] += other.frame[i];
        }
    }
};

struct Grid {
    // Must stay the first member: width and height are initialised from it. A longer side of 4000
    // gives blocks of 11 pixels and 364 of them; up to 384 pixels, each pixel is a block.
    std::uint32_t block_size;
    std::uint32_t width;
    std::uint32_t height;
    std::vector<Block> blocks;

    Grid(const Image& frame, const Image& source, std::uint32_t left, std::uint32_t top)
        : block_size((std::max(frame.width(), frame.height()) + max_blocks - 1) / max_blocks)
        , width((frame.width() + block_size - 1) / block_size)
        , height((frame.height() + block_size - 1) / block_size)
        , blocks(std::size_t(width) * height)
    {
        // Split by rows of blocks, so no two threads add to the same block.
        run_in_parallel(height, 1, [&](std::size_t begin, std::size_t end) {
            // Limited to the rows that the source covers. For a band wholly above or below it,
            // `last` is not beyond `first` and the loop doesn't run.
            const std::uint32_t first = std::max(std::uint32_t(begin) * block_size, top);
            const std::uint32_t last = std::min(std::uint32_t(end) * block_size, top + source.height());
            for (std::uint32_t y = first; y < last; ++y) {
                const std::uint8_t* wanted = source.row(y - top);
                const std::uint8_t* shown = frame.at(left, y);
                Block* row = &blocks[std::size_t(y / block_size) * width];
                for (std::uint32_t x = left; x < left + source.width(); ++x, wanted += 4, shown += 4) {
                    if (wanted[3] < opaque_enough) continue;
                    Block& block = row[x / block_size];
                    ++block.count;
                    for (int i = 0; i < 3; ++i) {
                        block.source[i] += wanted[i];
                        block.frame[i] += shown[i];
                    }
                }
            }
        });
    }

    bool is_full_block(const Image& frame, std::size_t index) const
    {
        const std::uint32_t left = std::uint32_t(index % width) * block_size;
        const std::uint32_t top = std::uint32_t(index / width) * block_size;
        // Blocks at the right and bottom are cut off by the frame: with 4000 pixels in blocks of
        // 11 the last column is 7 wide, and a block of 7 × 11 is full from 70 pixels on. A full
        // block therefore has a count above zero, which the later divisions need.
        const double area = double(std::min(block_size, frame.width() - left))
            * double(std::min(block_size, frame.height() - top));
        return double(blocks[index].count) >= 0.9 * area;
    }
};

/// The overall difference: a colour becomes colour * gain + offset.
struct Correction {
    Channels gain, offset;
};

// The gain compares how much the means of full blocks vary in both pictures, so detail finer than
// a block hardly counts. The offset then makes the overall means agree, using all counted pixels
// and not just those of full blocks. With means of 120 and 100 and a gain of 1.1 it is 10.
Correction compare(const Grid& grid, const std::vector<std::size_t>& full, const Block& total)
{
    Correction correction;
    for (int i = 0; i < 3; ++i) {
        double source_sum = 0, frame_sum = 0, source_squares = 0, frame_squares = 0;
        for (const std::size_t index : full) {
            const Block& block = grid.blocks[index];
            const double source = double(block.source[i]) / double(block.count);
            const double frame = double(block.frame[i]) / double(block.count);
            source_sum += source;
            frame_sum += frame;
            source_squares += source * source;
            frame_squares += frame * frame;
        }
        const auto count = double(full.size());
        const double source_variance = source_squares / count - source_sum / count * (source_sum / count);
        const double frame_variance = frame_squares / count - frame_sum / count * (frame_sum / count);
        // Nearly even areas say nothing reliable about contrast, and a variance of zero would
        // divide by zero, so they keep a gain of 1. Variances of 144 and 100 would give 1.2, which
        // is cut to 1.18.
        correction.gain[i] = source_variance > 4 && frame_variance > 4
            ? std::clamp(std::sqrt(source_variance / frame_variance), 0.85, 1.18)
            : 1;
        const double difference = double(total.source[i]) / double(total.count)
            - correction.gain[i] * double(total.frame[i]) / double(total.count);
        correction.offset[i] = std::clamp(difference, -40.0, 40.0);
    }
    return correction;
}

/// One value for each block: the weight and, for each channel, what the overall correction leaves.
using Cell = std::array<double, 4>;

/// Each cell becomes the mean of its neighbours up to `radius`, first along rows, then along columns, three
/// times over. Beyond the edge the edge cell counts on.
void box_blur_grid(std::vector<Cell>& cells, int width, int height, int radius)
{
    // One routine serves both directions: `along` is the step between cells of a line, `across`
    // the step from line to line.
    const auto pass = [&](int length, int lines, int along, int across) {
        // A copy of the line, because the means are written back over the cells that later ones
        // still need.
        std::vector<Cell> line(length);
        for (int i = 0; i < lines; ++i) {
            Cell* first = &cells[std::size_t(i) * across];
            for (int k = 0; k < length; ++k) line[k] = first[std::size_t(k) * along];
            for (int k = 0; k < length; ++k) {
                Cell sum{};
                for (int near = k - radius; near <= k + radius; ++near) {
                    const Cell& cell = line[std::clamp(near, 0, length - 1)];
                    for (int c = 0; c < 4; ++c) sum[c] += cell[c];
                }
                for (double& value : sum) value /= 2 * radius + 1;
                first[std::size_t(k) * along] = sum;
            }
        }
    };
    // Repeated box blurs come close to a bell curve, so the map shows no square edges. Together
    // they carry a value up to three times the radius.
    for (int round = 0; round < 3; ++round) {
        pass(width, height, 1, width);
        pass(height, width, width, 1);
    }
}

/// The distance of a point from the nearest one between `begin` and `end`.
double distance(double point, double begin, double end)
{
    return std::max({begin - point, point - end, 0.0});
}

/// What remains near the source's place, fading out with the distance from it.
std::vector<Channels> local_corrections(const Grid& grid, const std::vector<std::size_t>& full,
    const Correction& correction, const Image& source, std::uint32_t left, std::uint32_t top)
{
    // Starts with zeros, so blocks that are not full add neither a difference nor weight.
    std::vector<Cell> cells(grid.blocks.size());
    for (const std::size_t index : full) {
        const Block& block = grid.blocks[index];
        cells[index][3] = 1;
        for (int i = 0; i < 3; ++i) {
            const double frame = double(block.frame[i]) / double(block.count);
            cells[index][i] = double(block.source[i]) / double(block.count)
                - (frame * correction.gain[i] + correction.offset[i]);
        }
    }
    // For a shorter side of 1000 the reach is 120 pixels; with blocks of 11 that gives a radius of
    // 5.
    const double reach = std::clamp(0.12 * std::min(source.width(), source.height()), 24.0, 320.0);
    const int radius = std::max(1, int(std::round(reach / grid.block_size / 2)));
    box_blur_grid(cells, int(grid.width), int(grid.height), radius);

    std::vector<Channels> corrections(cells.size());
    for (std::size_t index = 0; index < cells.size(); ++index) {
        const Cell& cell = cells[index];
        // No full block is near enough to say anything, so the correction stays zero, and a
        // division by almost nothing is avoided.
        if (cell[3] <= 0.001) continue;
        const double x = (double(index % grid.width) + 0.5) * grid.block_size;
        const double y = (double(index / grid.width) + 0.5) * grid.block_size;
        // Zero inside the source, where the correction therefore applies in full.
        const double away = std::hypot(distance(x, left, double(left) + source.width()),
            distance(y, top, double(top) + source.height()));
        const double t = std::min(away / reach, 1.0);
        // A smooth step from 1 to 0 that levels out at both ends: halfway along the reach 0.5 is
        // left, at a quarter about 0.84.
        const double fade = 1 - t * t * (3 - 2 * t);
        // Dividing by the equally blurred weight gives the mean of the full blocks alone. If half
        // of the surroundings differ by 10 and the rest is unknown, the blur leaves 5 and 0.5,
        // which gives 10 again.
        for (int i = 0; i < 3; ++i) corrections[index][i] = std::clamp(cell[i] / cell[3], -48.0, 48.0) * fade;
    }
    return corrections;
}

/// Between which two blocks the middle of a pixel lies.
struct Place {
    std::uint32_t first, second;
    double share; // of the second
};

// Positions count from block middles, so with blocks of 11 pixel 16 falls exactly on block 1.
// Before the first middle and after the last one the value stays constant.
Place locate(std::uint32_t pixel, std::uint32_t block_size, std::uint32_t blocks)
{
    const double place = std::clamp((pixel + 0.5) / block_size - 0.5, 0.0, blocks - 1.0);
    const auto first = std::uint32_t(place);
    return {first, std::min(first + 1, blocks - 1), place - first};
}

Channels mix(const Channels& first, const Channels& second, double share)
{
    Channels mixed;
    for (int i = 0; i < 3; ++i) mixed[i] = first[i] * (1 - share) + second[i] * share;
    return mixed;
}

}

void match_block_colours(Image& frame, const Image& source, std::uint32_t left, std::uint32_t top)
{
    const Grid grid(frame, source, left, top);
    Block total;
    std::vector<std::size_t> full;
    // Partly covered blocks count towards the total, but only full ones are used for the gain and
    // the local map.
    for (std::size_t index = 0; index < grid.blocks.size(); ++index) {
        total.add(grid.blocks[index]);
        if (grid.is_full_block(frame, index)) full.push_back(index);
    }
    if (total.count < least_pixels || full.empty()) return;
    const Correction overall = compare(grid, full, total);
    const std::vector<Channels> local = local_corrections(grid, full, overall, source, left, top);

    // The same for every row, so worked out once.
    std::vector<Place> columns(frame.width());
    for (std::uint32_t x = 0; x < frame.width(); ++x) columns[x] = locate(x, grid.block_size, grid.width);
    run_in_parallel(frame.height(), 16, [&](std::size_t begin, std::size_t end) {
        std::vector<Channels> row(grid.width);
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            const Place place = locate(y, grid.block_size, grid.height);
            for (std::size_t i = 0; i < grid.width; ++i) {
                // Mixing the two rows of blocks first leaves just one mix across for each pixel.
                row[i] = mix(local[place.first * std::size_t(grid.width) + i],
                    local[place.second * std::size_t(grid.width) + i], place.share);
            }
            for (std::uint32_t x = 0; x < frame.width(); ++x) {
                const Channels extra = mix(row[columns[x].first], row[columns[x].second], columns[x].share);
                std::uint8_t* pixel = frame.at(x, y);
                // The alpha stays as it is. Gain, offset and local part are added up before
                // rounding, so a pixel is rounded once.
                for (int i = 0; i < 3; ++i) {
                    pixel[i] = to_byte(pixel[i] * overall.gain[i] + overall.offset[i] + extra[i]);
                }
            }
        }
    });
}
