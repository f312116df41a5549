/*
 * Averages the visible pixels of a picture into cells and blurs those means over a wide square
 * window. read_cells builds the grid, look_around smooths it and fills the gaps, and look_up reads
 * a blended colour for a single pixel. The weight carries the state between them: zero means
 * unknown, a positive value counts what was added, and -1 briefly marks a cell waiting to be
 * filled.
 */
#include "retouch/nearby_colours.h"

#include <array>

#include "base/parallel.h"

namespace {

constexpr int reach = 6; // in cells
constexpr double least_share = 0.15; // of the cells within reach

/// Adds up all cells within reach, along one axis.
void add_up(const CellColour* from, CellColour* to, int count, int step)
{
    std::array<double, 5> sum{};
    const auto add = [&](const CellColour& colour, int sign) {
        sum[0] += sign * colour.red, sum[1] += sign * colour.green, sum[2] += sign * colour.blue;
        sum[3] += sign * colour.squares, sum[4] += sign * colour.weight;
    };
    // A sliding window: each step adds the cell entering at the front and takes off the one
    // leaving behind. Starting at -6 loads cells 0 to 6 before to[0] is written; at i = 7 cell 0
    // drops out, leaving 1 to 13. `from` and `to` must be different grids, because cells are read
    // again after their place in `to` was written.
    for (int i = -reach; i < count; ++i) {
        if (i + reach < count) add(from[std::ptrdiff_t(i + reach) * step], 1);
        if (i > reach) add(from[std::ptrdiff_t(i - reach - 1) * step], -1);
        if (i >= 0) {
            to[std::ptrdiff_t(i) * step]
                = {float(sum[0]), float(sum[1]), float(sum[2]), float(sum[3]), float(sum[4])};
        }
    }
}

/// Lets known colours grow over all cells that have none, so that each gets those of the nearest ones.
/// Nothing happens when none is known.
void spread_out(CellGrid<CellColour>& colours)
{
    std::vector<std::pair<int, int>> next;
    const auto reach_neighbours = [&](int x, int y, std::vector<std::pair<int, int>>& found) {
        colours.for_neighbours(x, y, [&](int i, int j) {
            if (colours.at(i, j).weight != 0) return;
            // The mark keeps a cell from being queued twice, and being negative it is not taken
            // for a known colour.
            colours.at(i, j).weight = -1; // waits
            found.emplace_back(i, j);
        });
    };
    for (int y = 0; y < colours.height; ++y) {
        for (int x = 0; x < colours.width; ++x) {
            if (colours.at(x, y).weight > 0) reach_neighbours(x, y, next);
        }
    }
    std::vector<CellColour> found;
    while (!next.empty()) {
        found.clear();
        for (const auto& [x, y] : next) {
            CellColour sum;
            colours.for_neighbours(x, y, [&](int i, int j) {
                if (colours.at(i, j).weight > 0) sum.add(colours.at(i, j));
            });
            // Means are collected first and stored after the whole ring is done, so cells of one
            // ring don't influence each other.
            found.push_back(sum.mean());
        }
        for (std::size_t i = 0; i < next.size(); ++i) colours.at(next[i].first, next[i].second) = found[i];
        std::vector<std::pair<int, int>> after;
        for (const auto& [x, y] : next) reach_neighbours(x, y, after);
        next = std::move(after);
    }
}

}

CellGrid<CellColour> read_cells(const Image& picture, int cell)
{
    const int width = int(picture.width()), height = int(picture.height());
    // Rounded up, so a partial cell at the edge counts too: 100 pixels in cells of 16 give 7.
    CellGrid<CellColour> cells((width + cell - 1) / cell, (height + cell - 1) / cell);
    // Split by rows of cells, so no two threads add to the same one.
    run_in_parallel(cells.height, 4, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin) * cell; y < std::min(int(end) * cell, height); ++y) {
            const std::uint8_t* pixel = picture.row(std::uint32_t(y));
            for (int x = 0; x < width; ++x, pixel += 4) {
                if (pixel[3] == 0) continue;
                const float red = pixel[0], green = pixel[1], blue = pixel[2];
                cells.at(x / cell, y / cell)
                    .add({red, green, blue, red * red + green * green + blue * blue, 1});
            }
        }
    });
    // Brings known cells to weight 1, however few of their pixels were visible.
    for (CellColour& colour : cells.values) colour = colour.mean();
    return cells;
}

CellGrid<CellColour> look_around(CellGrid<CellColour> cells)
{
    CellGrid<CellColour> rows = cells;
    run_in_parallel(cells.height, 4, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin); y < int(end); ++y) add_up(&cells.at(0, y), &rows.at(0, y), cells.width, 1);
    });
    // 0.15 * 13 * 13 = 25.35, so at least 26 known cells are needed. The limit stays the same at
    // the borders, where the window holds fewer cells.
    constexpr double least = least_share * (2 * reach + 1) * (2 * reach + 1);
    run_in_parallel(cells.width, 4, [&](std::size_t begin, std::size_t end) {
        for (int x = int(begin); x < int(end); ++x) {
            add_up(&rows.at(x, 0), &cells.at(x, 0), cells.height, cells.width);
            for (int y = 0; y < cells.height; ++y) {
                cells.at(x, y) = cells.at(x, y).weight >= least ? cells.at(x, y).mean() : CellColour();
            }
        }
    });
    spread_out(cells);
    return cells;
}

CellColour look_up(const CellGrid<CellColour>& colours, int x, int y, int cell)
{
    const auto place = [&](int at, int size) {
        // Measured from cell middles: with cells of 8, pixel 12 lies at 12.5 / 8 - 0.5 = 1.0625,
        // just past the middle of cell 1.
        return std::clamp((float(at) + 0.5f) / float(cell) - 0.5f, 0.0f, float(size - 1));
    };
    const float fx = place(x, colours.width), fy = place(y, colours.height);
    const int left = int(fx), top = int(fy);
    const int right = std::min(left + 1, colours.width - 1), bottom = std::min(top + 1, colours.height - 1);
    const float to_right = fx - float(left), to_bottom = fy - float(top);
    CellColour colour;
    colour.add(colours.at(left, top), (1 - to_right) * (1 - to_bottom));
    colour.add(colours.at(right, top), to_right * (1 - to_bottom));
    colour.add(colours.at(left, bottom), (1 - to_right) * to_bottom);
    colour.add(colours.at(right, bottom), to_right * to_bottom);
    return colour;
}
