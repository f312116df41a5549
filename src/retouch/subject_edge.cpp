#include "retouch/subject_edge.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/parallel.h"
#include "image/draw.h"
#include "retouch/nearby_colours.h"

namespace {

constexpr int smallest_cell = 4;
constexpr double least_distance = 30; // between the colours of subject and ground, in levels
constexpr double max_uneven = 1.0 / 3; // spread of either, as a share of that distance
constexpr double grain = 0.02;
constexpr double max_alike = 0.02; // of what surrounds a place: with the colours of the other side
constexpr double farthest = 2.5; // that a mask lies beside its place, in its own pixels
constexpr double worthwhile = 0.8; // moving it must leave no more of what doesn't fit

enum class Side : std::uint8_t { ground, subject, unsure };

struct Offset {
    int x = 0, y = 0;
};

/// What a mask that has to be moved says of a pixel.
std::uint8_t read(const Image& mask, int x, int y, const Offset& offset)
{
    const int column = std::clamp(x + offset.x, 0, int(mask.width()) - 1);
    const int row = std::clamp(y + offset.y, 0, int(mask.height()) - 1);
    return *mask.at(std::uint32_t(column), std::uint32_t(row));
}

/// What all pixels of a cell belong to.
CellGrid<Side> find_sides(const Image& mask, const Offset& offset, int cell)
{
    const int width = (int(mask.width()) + cell - 1) / cell, height = (int(mask.height()) + cell - 1) / cell;
    CellGrid<Side> sides(width, height);
    run_in_parallel(height, 4, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin); y < int(end); ++y) {
            for (int x = 0; x < width; ++x) {
                std::uint8_t least = 255, most = 0;
                for (int j = y * cell; j < (y + 1) * cell; ++j) {
                    for (int i = x * cell; i < (x + 1) * cell; ++i) {
                        const std::uint8_t value = read(mask, i, j, offset);
                        least = std::min(least, value);
                        most = std::max(most, value);
                    }
                }
                sides.at(x, y) = most == 0 ? Side::ground : least == 255 ? Side::subject : Side::unsure;
            }
        }
    });
    return sides;
}

/// Leaves only cells that have their like all around.
CellGrid<Side> drop_borders(const CellGrid<Side>& sides)
{
    CellGrid<Side> inner = sides;
    for (int y = 0; y < sides.height; ++y) {
        for (int x = 0; x < sides.width; ++x) {
            sides.for_neighbours(x, y, [&](int i, int j) {
                if (sides.at(i, j) != sides.at(x, y)) inner.at(x, y) = Side::unsure;
            });
        }
    }
    return inner;
}

CellGrid<CellColour> find_colours(const CellGrid<CellColour>& cells, const CellGrid<Side>& sure, Side side)
{
    CellGrid<CellColour> own = cells;
    for (std::size_t i = 0; i < own.values.size(); ++i) {
        if (sure.values[i] != side) own.values[i] = CellColour();
    }
    return look_around(std::move(own));
}

double fade(double value, double from, double to)
{
    return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

/// What the colours of subject and ground say of a pixel between them.
struct Mixture {
    double share = 0; // of the way from the ground's colour to the subject's
    double opaque = 0; // how much of the pixel belongs to the subject
    double trust = 0; // 0 where the colours tell nothing
};

Mixture unmix(const std::uint8_t* pixel, const CellColour& subject, const CellColour& ground)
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
    if (distance <= least_distance) return {};
    const double share = along / squared;
    const double uneven_subject = subject.spread() / distance, uneven_ground = ground.spread() / distance;
    const double beside = std::sqrt(std::max(0.0, length - along * share)) / distance;
    const double doubt = std::max({uneven_subject, uneven_ground, beside});
    return {share, fade(share, uneven_ground + grain, 1 - uneven_subject - grain),
        fade(distance, least_distance, 2 * least_distance)
            * (1 - fade(doubt, 0.75 * max_uneven, max_uneven))};
}

/// Takes the ground out of a pixel's colour. Where hardly anything else is in it, the subject's takes its
/// place.
void clean(std::uint8_t* pixel, const Mixture& mixture, const CellColour& subject, const CellColour& ground)
{
    const float plain[] = {subject.red, subject.green, subject.blue};
    const float behind[] = {ground.red, ground.green, ground.blue};
    const double own = fade(mixture.opaque, 0.3, 0.7);
    for (int i = 0; i < 3; ++i) {
        const double unmixed = behind[i] + (pixel[i] - behind[i]) / std::clamp(mixture.share, 0.2, 1.0);
        const double colour = std::clamp(unmixed, 0.0, 255.0) * own + plain[i] * (1 - own);
        pixel[i] = to_byte(colour * mixture.trust + pixel[i] * (1 - mixture.trust));
    }
}

/// The colours of subject and ground around every place.
class Scene {
public:
    Scene(const Image& photo, const Image& mask, int cell)
        : cell(cell)
        , marked(find_sides(mask, {}, cell))
        , sure(drop_borders(marked))
        , cells_(read_cells(photo, cell))
        , subject_(find_colours(cells_, sure, Side::subject))
        , ground_(find_colours(cells_, sure, Side::ground))
        , can_tell_(subject_.values[0].weight > 0 && ground_.values[0].weight > 0)
        , alike_(find_alike())
    {
    }

    const int cell;
    const CellGrid<Side> marked, sure;

    /// Gives a pixel the subject's colour, and what is known of it. `masked` is how much of it the mask gives
    /// to the subject.
    Mixture look_at(std::uint8_t* pixel, int x, int y, double masked = 0) const
    {
        if (!can_tell_ || look_up(alike_, x, y, cell).red > max_alike) return {};
        const CellColour subject = look_up(subject_, x, y, cell), ground = look_up(ground_, x, y, cell);
        Mixture mixture = unmix(pixel, subject, ground);
        if (masked > 0.5 && mixture.share < 0) {
            // A shadow, or another part of the subject, such as a black wire beside a white tag.
            const double beyond = -mixture.share - 2 * find_shade(x / cell, y / cell, subject, ground);
            mixture.trust *= 1 - fade(beyond * fade(masked, 0.5, 1), 0.75 * max_uneven, max_uneven);
        }
        if (mixture.trust > 0) clean(pixel, mixture, subject, ground);
        return mixture;
    }

private:
    static double share_of(const CellColour& own, const CellColour& subject, const CellColour& ground)
    {
        const std::uint8_t pixel[] = {to_byte(own.red), to_byte(own.green), to_byte(own.blue)};
        return unmix(pixel, subject, ground).share;
    }

    /// How far the ground beside a cell lies beyond its own colour: shadows go on there.
    double find_shade(int x, int y, const CellColour& subject, const CellColour& ground) const
    {
        double most = 0;
        const auto look = [&](int i, int j) {
            if (marked.at(i, j) == Side::ground)
                most = std::max(most, -share_of(cells_.at(i, j), subject, ground));
        };
        marked.for_neighbours(x, y, look, 2);
        return most;
    }

    /// How much nearby has the colours of the other side, such as light stripes before a light wall. In
    /// `red`.
    CellGrid<CellColour> find_alike() const
    {
        CellGrid<CellColour> alike(sure.width, sure.height);
        for (std::size_t i = 0; can_tell_ && i < alike.values.size(); ++i) {
            const CellColour& own = cells_.values[i];
            if (sure.values[i] == Side::unsure || own.weight == 0) continue;
            const double share = share_of(own, subject_.values[i], ground_.values[i]);
            alike.values[i] = {float((share > 0.5) != (sure.values[i] == Side::subject)), 0, 0, 0, 1};
        }
        return look_around(std::move(alike));
    }

    CellGrid<CellColour> cells_, subject_, ground_;
    bool can_tell_;
    CellGrid<CellColour> alike_;
};

/// Where the mask really lies: there it says the same as the colours, wherever these can tell.
Offset find_offset(const Image& photo, const Image& mask, const Scene& scene, double scale)
{
    struct Sample {
        int x, y;
        Mixture mixture;
    };
    std::vector<Sample> samples; // one for each cell, not always in the same corner
    for (int i = 0; i < scene.sure.width; ++i) {
        for (int j = 0; j < scene.sure.height; ++j) {
            if (scene.sure.at(i, j) != Side::unsure) continue;
            const int x = std::min(i * scene.cell + (i + j) % scene.cell, int(photo.width()) - 1);
            const int y = std::min(j * scene.cell + (i + 3 * j) % scene.cell, int(photo.height()) - 1);
            std::uint8_t pixel[3];
            std::copy_n(photo.at(std::uint32_t(x), std::uint32_t(y)), 3, pixel);
            const Mixture mixture = scene.look_at(pixel, x, y);
            if (mixture.trust > 0) samples.push_back({x, y, mixture});
        }
    }
    const auto misfit = [&](const Offset& offset) {
        double sum = 0;
        for (const auto& [x, y, mixture] : samples)
            sum += mixture.trust * std::abs(mixture.opaque - read(mask, x, y, offset) / 255.0);
        return sum;
    };
    Offset best;
    double least = misfit(best) * worthwhile;
    const int step = std::max(1, int(scale / 2)), steps = int(std::ceil(farthest * scale / step));
    for (int y = -steps; y <= steps; ++y) {
        for (int x = -steps; x <= steps; ++x) {
            const Offset offset{x * step, y * step};
            const double found = misfit(offset);
            if (found >= least) continue;
            least = found;
            best = offset;
        }
    }
    return best;
}

}

void cut_out_subject(Image& photo, const Image& mask, double scale)
{
    const int cell = std::max(smallest_cell, int(std::lround(scale)));
    const Scene scene(photo, mask, cell);
    const Offset offset = find_offset(photo, mask, scene, scale);
    const CellGrid<Side> sides = drop_borders(find_sides(mask, offset, cell));
    run_in_parallel(photo.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (int y = int(begin); y < int(end); ++y) {
            std::uint8_t* pixel = photo.row(std::uint32_t(y));
            for (int x = 0; x < int(photo.width()); ++x, pixel += 4) {
                double opaque = read(mask, x, y, offset) / 255.0;
                if (sides.at(x / cell, y / cell) == Side::unsure) {
                    const Mixture mixture = scene.look_at(pixel, x, y, opaque);
                    opaque = mixture.opaque * mixture.trust + opaque * (1 - mixture.trust);
                }
                pixel[3] = to_byte(pixel[3] * opaque);
            }
        }
    });
}
