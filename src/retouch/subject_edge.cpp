#include "retouch/subject_edge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/parallel.h"
#include "image/draw.h"

namespace {

constexpr std::uint32_t smallest_cell = 4;
constexpr int reach = 6; // in cells: how far around a place its colours are looked for
constexpr double least_share = 0.15; // of the cells within reach
constexpr double least_distance = 30; // between the colours of subject and ground, in levels
constexpr double most_uneven = 1.0 / 3; // spread of either, as a share of that distance
constexpr double grain = 0.02;

enum class Side : std::uint8_t { ground, subject, unsure };

/// The colour around a place and how far others are from it.
struct Colour {
    float red = 0, green = 0, blue = 0;
    float squares = 0; // the mean of the squared length
    float weight = 0; // 0: not known

    void add(const Colour& other, float times = 1)
    {
        red += other.red * times;
        green += other.green * times;
        blue += other.blue * times;
        squares += other.squares * times;
        weight += other.weight * times;
    }

    Colour mean() const { return {red / weight, green / weight, blue / weight, squares / weight, 1}; }

    double spread() const
    {
        return std::sqrt(std::max(0.0f, squares - red * red - green * green - blue * blue));
    }
};

/// A value for each cell of some pixels.
template <class Value>
struct Grid {
    int width, height;
    std::vector<Value> values;

    Grid(int width, int height)
        : width(width)
        , height(height)
        , values(std::size_t(width) * height)
    {
    }

    Value& at(int x, int y) { return values[std::size_t(y) * width + x]; }
    const Value& at(int x, int y) const { return values[std::size_t(y) * width + x]; }

    template <class Work>
    void for_neighbours(int x, int y, const Work& work) const
    {
        for (int j = std::max(y - 1, 0); j <= std::min(y + 1, height - 1); ++j) {
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, width - 1); ++i) work(i, j);
        }
    }
};

/// Sure is what has its like all around.
Grid<Side> find_sides(const Image& mask, int cell)
{
    const int width = (int(mask.width()) + cell - 1) / cell, height = (int(mask.height()) + cell - 1) / cell;
    Grid<Side> sides(width, height);
    run_in_parallel(height, 4, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin); y < int(end); ++y) {
            for (int x = 0; x < width; ++x) {
                std::uint8_t least = 255, most = 0;
                for (int j = y * cell; j < std::min((y + 1) * cell, int(mask.height())); ++j) {
                    for (int i = x * cell; i < std::min((x + 1) * cell, int(mask.width())); ++i) {
                        least = std::min(least, *mask.at(i, j));
                        most = std::max(most, *mask.at(i, j));
                    }
                }
                sides.at(x, y) = most == 0 ? Side::ground : least == 255 ? Side::subject : Side::unsure;
            }
        }
    });
    Grid<Side> sure = sides;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            sides.for_neighbours(x, y, [&](int i, int j) {
                if (sides.at(i, j) != sides.at(x, y)) sure.at(x, y) = Side::unsure;
            });
        }
    }
    return sure;
}

/// Adds up all cells within reach, along one axis.
void add_up(const Colour* from, Colour* to, int count, int step)
{
    std::array<double, 5> sum{};
    const auto add = [&](const Colour& colour, int sign) {
        sum[0] += sign * colour.red, sum[1] += sign * colour.green, sum[2] += sign * colour.blue;
        sum[3] += sign * colour.squares, sum[4] += sign * colour.weight;
    };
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
void spread_out(Grid<Colour>& colours)
{
    std::vector<std::pair<int, int>> next;
    const auto reach_neighbours = [&](int x, int y, std::vector<std::pair<int, int>>& found) {
        colours.for_neighbours(x, y, [&](int i, int j) {
            if (colours.at(i, j).weight != 0) return;
            colours.at(i, j).weight = -1; // waits
            found.emplace_back(i, j);
        });
    };
    for (int y = 0; y < colours.height; ++y) {
        for (int x = 0; x < colours.width; ++x) {
            if (colours.at(x, y).weight > 0) reach_neighbours(x, y, next);
        }
    }
    std::vector<Colour> found;
    while (!next.empty()) {
        found.clear();
        for (const auto& [x, y] : next) {
            Colour sum;
            colours.for_neighbours(x, y, [&](int i, int j) {
                if (colours.at(i, j).weight > 0) sum.add(colours.at(i, j));
            });
            found.push_back(sum.mean());
        }
        for (std::size_t i = 0; i < next.size(); ++i) colours.at(next[i].first, next[i].second) = found[i];
        std::vector<std::pair<int, int>> after;
        for (const auto& [x, y] : next) reach_neighbours(x, y, after);
        next = std::move(after);
    }
}

/// The colours of subject or ground, for every cell.
Grid<Colour> find_colours(const Image& photo, const Grid<Side>& sides, Side side, int cell)
{
    Grid<Colour> own(sides.width, sides.height), rows = own;
    run_in_parallel(sides.height, 4, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin); y < int(end); ++y) {
            for (int x = 0; x < sides.width; ++x) {
                if (sides.at(x, y) != side) continue;
                Colour sum;
                for (int j = y * cell; j < std::min((y + 1) * cell, int(photo.height())); ++j) {
                    for (int i = x * cell; i < std::min((x + 1) * cell, int(photo.width())); ++i) {
                        const std::uint8_t* p = photo.at(i, j);
                        const float red = p[0], green = p[1], blue = p[2];
                        sum.add({red, green, blue, red * red + green * green + blue * blue, 1});
                    }
                }
                own.at(x, y) = sum.mean();
            }
            add_up(&own.at(0, y), &rows.at(0, y), sides.width, 1);
        }
    });
    constexpr double least = least_share * (2 * reach + 1) * (2 * reach + 1);
    run_in_parallel(sides.width, 4, [&](std::size_t begin, std::size_t end) {
        for (int x = int(begin); x < int(end); ++x) {
            add_up(&rows.at(x, 0), &own.at(x, 0), sides.height, sides.width);
            for (int y = 0; y < sides.height; ++y) {
                own.at(x, y) = own.at(x, y).weight >= least ? own.at(x, y).mean() : Colour();
            }
        }
    });
    spread_out(own);
    return own;
}

/// Between the middles of the cells around a pixel.
Colour look_up(const Grid<Colour>& colours, std::uint32_t x, std::uint32_t y, int cell)
{
    const auto place = [&](std::uint32_t at, int size) {
        return std::clamp((float(at) + 0.5f) / float(cell) - 0.5f, 0.0f, float(size - 1));
    };
    const float fx = place(x, colours.width), fy = place(y, colours.height);
    const int left = int(fx), top = int(fy);
    const int right = std::min(left + 1, colours.width - 1), bottom = std::min(top + 1, colours.height - 1);
    const float to_right = fx - float(left), to_bottom = fy - float(top);
    Colour colour;
    colour.add(colours.at(left, top), (1 - to_right) * (1 - to_bottom));
    colour.add(colours.at(right, top), to_right * (1 - to_bottom));
    colour.add(colours.at(left, bottom), (1 - to_right) * to_bottom);
    colour.add(colours.at(right, bottom), to_right * to_bottom);
    return colour;
}

double fade(double value, double from, double to)
{
    return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

/// Gives a pixel the subject's colour and returns how much of it belongs to the subject; `marked` is what the
/// mask says, which holds where the colours tell nothing.
double separate(std::uint8_t* pixel, const Colour& subject, const Colour& ground, double marked)
{
    const double to_subject[]
        = {subject.red - ground.red, subject.green - ground.green, subject.blue - ground.blue};
    const double from_ground[] = {pixel[0] - ground.red, pixel[1] - ground.green, pixel[2] - ground.blue};
    double squared = 0, along = 0, length = 0;
    for (int i = 0; i < 3; ++i) {
        squared += to_subject[i] * to_subject[i];
        along += to_subject[i] * from_ground[i];
        length += from_ground[i] * from_ground[i];
    }
    const double distance = std::sqrt(squared);
    if (distance <= least_distance) return marked;
    const double share = along / squared;
    const double uneven_subject = subject.spread() / distance, uneven_ground = ground.spread() / distance;
    const double beside = std::sqrt(std::max(0.0, length - along * share)) / distance;
    const double trust = fade(distance, least_distance, 2 * least_distance)
        * fade(-std::max({uneven_subject, uneven_ground, beside}), -most_uneven, -0.75 * most_uneven);
    if (trust == 0) return marked;

    const double opaque = fade(share, uneven_ground + grain, 1 - uneven_subject - grain);
    const double own_colour = fade(opaque, 0.3, 0.7);
    const float plain[] = {subject.red, subject.green, subject.blue};
    const float behind[] = {ground.red, ground.green, ground.blue};
    for (int i = 0; i < 3; ++i) {
        const double unmixed = behind[i] + (pixel[i] - behind[i]) / std::clamp(share, 0.2, 1.0);
        const double clean = std::clamp(unmixed, 0.0, 255.0) * own_colour + plain[i] * (1 - own_colour);
        pixel[i] = to_byte(clean * trust + pixel[i] * (1 - trust));
    }
    return opaque * trust + marked * (1 - trust);
}

}

void cut_out_subject(Image& photo, const Image& mask, double scale)
{
    const int cell = int(std::max(smallest_cell, std::uint32_t(std::lround(scale))));
    const Grid<Side> sides = find_sides(mask, cell);
    const Grid<Colour> subject = find_colours(photo, sides, Side::subject, cell);
    const Grid<Colour> ground = find_colours(photo, sides, Side::ground, cell);
    const bool can_tell = subject.values[0].weight > 0 && ground.values[0].weight > 0;
    run_in_parallel(photo.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            std::uint8_t* pixel = photo.row(y);
            const std::uint8_t* marked = mask.row(y);
            for (std::uint32_t x = 0; x < photo.width(); ++x, pixel += 4, marked += 4) {
                double share = *marked / 255.0;
                if (can_tell && sides.at(int(x) / cell, int(y) / cell) == Side::unsure) {
                    share = separate(pixel, look_up(subject, x, y, cell), look_up(ground, x, y, cell), share);
                }
                pixel[3] = to_byte(pixel[3] * share);
            }
        }
    });
}
