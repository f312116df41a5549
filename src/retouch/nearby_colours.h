#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "image/image.h"

/// The colours around every place of a picture, worked out for cells of some pixels each.

/// The mean colour of a place, and how far the single ones are from it.
struct CellColour {
    float red = 0, green = 0, blue = 0;
    float squares = 0; // the mean of the squared length
    float weight = 0; // 0: not known

    void add(const CellColour& other, float times = 1)
    {
        red += other.red * times;
        green += other.green * times;
        blue += other.blue * times;
        squares += other.squares * times;
        weight += other.weight * times;
    }

    CellColour mean() const
    {
        if (weight == 0) return {};
        return {red / weight, green / weight, blue / weight, squares / weight, 1};
    }

    double spread() const
    {
        return std::sqrt(std::max(0.0f, squares - red * red - green * green - blue * blue));
    }
};

/// A value for each cell of some pixels.
template <class Value>
struct CellGrid {
    int width, height;
    std::vector<Value> values;

    CellGrid(int width, int height)
        : width(width)
        , height(height)
        , values(std::size_t(width) * height)
    {
    }

    Value& at(int x, int y) { return values[std::size_t(y) * width + x]; }
    const Value& at(int x, int y) const { return values[std::size_t(y) * width + x]; }

    template <class Work>
    void for_neighbours(int x, int y, const Work& work, int reach = 1) const
    {
        for (int j = std::max(y - reach, 0); j <= std::min(y + reach, height - 1); ++j) {
            for (int i = std::max(x - reach, 0); i <= std::min(x + reach, width - 1); ++i) work(i, j);
        }
    }
};

/// The colours of all cells. What can't be seen has none.
CellGrid<CellColour> read_cells(const Image& picture, int cell);

/// For every cell the mean of those nearby that have a weight. Where there are hardly any, it gets what the
/// nearest others got; nothing when there are none at all.
CellGrid<CellColour> look_around(CellGrid<CellColour> cells);

/// Between the middles of the cells around a pixel.
CellColour look_up(const CellGrid<CellColour>& colours, int x, int y, int cell);
