/*
 * Finds the small scaling and shift that fit a frame to its source, and redraws the frame
 * accordingly. The search runs on reduced brightness planes: a coarse pass over a grid of scales
 * and moves, then one or two finer rounds around the best match, and a last one in quarter pixels.
 * Candidates are judged by correlation, so an even change of brightness or contrast between the
 * pictures hardly matters, and longer moves have to fit better. Transforms are kept in full-size
 * pixels, which lets a match carry over from one plane size to the next; its score does not carry
 * over and is measured again.
 */
#include "retouch/registration.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include "base/parallel.h"
#include "image/resample.h"

namespace {

constexpr std::uint32_t smallest_side = 32;
constexpr double least_variance = 4;
constexpr double doubtful_score = 0.5; // after the first search
constexpr double least_score = 0.6;
/// How much better a move has to fit for each pixel that it is longer: along a straight line all fit.
constexpr double price_of_length = 0.03;
constexpr int least_samples = 256;
constexpr double coarse_reach = 0.03; // of the source's longer side
constexpr double coarse_scales[] = {0.97, 0.98, 0.99, 1.00, 1.01, 1.02, 1.03};

/// One round of the search: on planes of that size, looking at every `step`th pixel of every `step`th row.
struct Stage {
    // The longer side of the source's plane. Smaller sources are not enlarged to reach it.
    double working_size;
    int step;
    // Added to the scale found so far, for each axis separately.
    std::array<double, 5> scale_changes;
};
constexpr int coarse_size = 192;
constexpr Stage fine_stages[]
    = {{768, 2, {-0.008, -0.004, 0, 0.004, 0.008}}, {2048, 4, {-0.002, -0.001, 0, 0.001, 0.002}}};
constexpr std::uint32_t last_stage_from = 1153; // pixels on the source's longer side

/// The brightness of a reduced picture.
struct Plane {
    int width = 0;
    int height = 0;
    double factor_x = 0; // plane size / full size
    double factor_y = 0;
    std::vector<double> values;

    Plane(const Image& image, double factor)
    {
        // At least 2 pixels a side, since the interpolation in `score` reads two neighbours on
        // each axis.
        const auto reduce = [&](std::uint32_t side) { return std::max(2, int(std::round(factor * side))); };
        width = reduce(image.width());
        height = reduce(image.height());
        // Rounding gives each axis its own factor: 1000 x 333 reduced by 0.192 becomes 192 x 64,
        // with factors 0.192 and about 0.1922. Using one factor for both would displace samples.
        factor_x = double(width) / image.width();
        factor_y = double(height) / image.height();
        const Image small = resample(image, width, height, Filter::triangle);
        values.reserve(small.pixel_count());
        for (const std::uint8_t* p = small.bytes().data(); values.size() < small.pixel_count(); p += 4) {
            const double alpha = p[3] / 255.0; // over a middle grey
            values.push_back((1 - alpha) * 128 + alpha * (0.299 * p[0] + 0.587 * p[1] + 0.114 * p[2]));
        }
    }

    double variance() const
    {
        double sum = 0, squares = 0;
        for (const double value : values) sum += value;
        const double mean = sum / double(values.size());
        for (const double value : values) squares += (value - mean) * (value - mean);
        return squares / double(values.size());
    }
};

/// The place on one axis of the frame's plane that a sample of the source's plane falls on.
struct Place {
    int sample;
    int first; // of the two plane pixels around it
    double share; // of the second
};

/// Both pictures at one working size.
class Features {
public:
    // `left` and `top` are where the source begins within the frame. Both pictures are reduced by
    // the source's factor, so that a frame larger than the source still shows its details at the
    // same size.
    Features(const Image& frame, const Image& source, std::uint32_t left, std::uint32_t top,
        double working_size, int step)
        : source_(source, std::min(working_size / std::max(source.width(), source.height()), 1.0))
        , frame_(frame, std::min(working_size / std::max(source.width(), source.height()), 1.0))
        , half_width_(source.width() / 2.0)
        , half_height_(source.height() / 2.0)
        , left_(left)
        , top_(top)
        , step_(step)
    {
    }

    const Plane& source() const { return source_; }
    const Plane& frame() const { return frame_; }

    /// How well the pictures agree, from -1 to 1; -1 also when too little of them overlaps or is plain.
    double score(const RegistrationTransform& transform) const
    {
        // Columns and rows do not depend on each other without rotation, so each axis is worked
        // out once instead of once per pixel.
        const auto columns = places(source_.width, source_.factor_x, half_width_, left_, transform.scale_x,
            transform.offset_x, frame_.width, frame_.factor_x);
        const auto rows = places(source_.height, source_.factor_y, half_height_, top_, transform.scale_y,
            transform.offset_y, frame_.height, frame_.factor_y);
        const double count = double(columns.size()) * double(rows.size());
        if (count < least_samples) return -1;

        // These five sums are enough for the correlation in a single pass, without knowing the
        // means beforehand.
        double a_sum = 0, b_sum = 0, aa_sum = 0, bb_sum = 0, ab_sum = 0;
        for (const Place& row : rows) {
            const double* values = &source_.values[std::size_t(row.sample) * source_.width];
            const double* upper = &frame_.values[std::size_t(row.first) * frame_.width];
            const double* lower = upper + frame_.width;
            for (const Place& column : columns) {
                const double a = values[column.sample];
                const double* p = upper + column.first;
                const double* q = lower + column.first;
                const double above = p[0] + (p[1] - p[0]) * column.share;
                const double below = q[0] + (q[1] - q[0]) * column.share;
                const double b = above + (below - above) * row.share;
                a_sum += a;
                b_sum += b;
                aa_sum += a * a;
                bb_sum += b * b;
                ab_sum += a * b;
            }
        }
        const double a_spread = aa_sum - a_sum * a_sum / count;
        const double b_spread = bb_sum - b_sum * b_sum / count;
        // The spreads are variances times `count`, so this asks for a variance above 4 within the
        // overlap. It also keeps the divisor below from becoming zero.
        if (a_spread <= 4 * count || b_spread <= 4 * count) return -1;
        return (ab_sum - a_sum * b_sum / count) / std::sqrt(a_spread * b_spread);
    }

private:
    /// The same for every row (or column) of one transform. Samples outside the frame are left out.
    std::vector<Place> places(int size, double source_factor, double half, double start, double scale,
        double offset, int frame_size, double frame_factor) const
    {
        std::vector<Place> places;
        places.reserve(size / step_ + 1);
        for (int sample = 0; sample < size; sample += step_) {
            // The halves convert between pixel indices and pixel centres. With a factor of 0.5,
            // sample 0 covers the full-size pixels 0 and 1 and lands at 0.5 between them.
            const double in_source = (sample + 0.5) / source_factor - 0.5;
            // Scaling is about the source's centre, so a change of scale alone leaves the middle
            // in place. warp_by_registration relies on the same formula.
            const double in_frame = start + half + offset + scale * (in_source - half);
            const double in_plane = (in_frame + 0.5) * frame_factor - 0.5;
            if (!(in_plane >= 0 && in_plane <= frame_size - 1)) continue;
            // A position exactly on the last pixel would have no right neighbour. It becomes the
            // one before with a share of 1, which gives the same value.
            const int first = std::min(int(in_plane), frame_size - 2);
            places.push_back({sample, first, in_plane - first});
        }
        return places;
    }

    Plane source_, frame_;
    double half_width_, half_height_, left_, top_;
    int step_;
};

// The score holds only for the planes it was measured on.
struct Match {
    RegistrationTransform transform;
    double score;
};

/// Takes a candidate only when it is better than all before it, so their order decides between equals.
void improve(Match& best, const Features& features, const std::vector<RegistrationTransform>& candidates)
{
    std::vector<double> scores(candidates.size());
    // Each candidate writes its own slot, and the choice is made afterwards in order, so the
    // result does not depend on how the threads run.
    run_in_parallel(candidates.size(), 1, [&](std::size_t begin, std::size_t end) {
        for (std::size_t i = begin; i < end; ++i) scores[i] = features.score(candidates[i]);
    });
    const RegistrationTransform start = best.transform;
    // The match so far has length 0 and pays no surcharge. If it scores 0.90, its price is 0.10; a
    // candidate with 0.91 costs 0.09 * 1.09 = 0.098 after 3 plane pixels and wins, but 0.09 * 1.12
    // = 0.101 after 4 and loses. Length is counted from the starting match, not from the latest
    // winner, and changes of scale are free.
    double least_price = 1 - best.score;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        const double length = std::abs(candidates[i].offset_x - start.offset_x) * features.frame().factor_x
            + std::abs(candidates[i].offset_y - start.offset_y) * features.frame().factor_y;
        const double price = (1 - scores[i]) * (1 + price_of_length * length);
        if (price >= least_price) continue;
        least_price = price;
        best = {candidates[i], scores[i]};
    }
}

/// Tries all changes of scale and all moves up to `radius` steps of `unit` plane pixels.
void search_registration(
    Match& best, const Features& features, std::span<const double> scale_changes, int radius, double unit)
{
    // All candidates are laid around this one transform. Their number is the square of the scale
    // changes times the square of 2 * radius + 1: five changes and radius 1 make 25 * 9 = 225.
    const RegistrationTransform start = best.transform;
    std::vector<RegistrationTransform> candidates;
    for (const double change_x : scale_changes) {
        for (const double change_y : scale_changes) {
            for (int i = -radius; i <= radius; ++i) {
                for (int j = -radius; j <= radius; ++j) {
                    candidates.push_back({start.scale_x + change_x, start.scale_y + change_y,
                        start.offset_x + j * unit / features.frame().factor_x,
                        start.offset_y + i * unit / features.frame().factor_y});
                }
            }
        }
    }
    improve(best, features, candidates);
}

void search_coarsely(Match& best, const Features& features, std::uint32_t longer_side)
{
    const Plane& frame = features.frame();
    // The reach in plane pixels: for a source side of 4000 the factor is about 0.048, and 4000 *
    // 0.03 * 0.048 = 5.76 becomes 6. That makes 7 * 13 * 13 = 1183 candidates, which is affordable
    // only on small planes.
    const int reach = int(std::ceil(longer_side * coarse_reach * frame.factor_x));
    std::vector<RegistrationTransform> candidates;
    for (const double scale : coarse_scales) {
        for (int i = -reach; i <= reach; ++i) {
            for (int j = -reach; j <= reach; ++j) {
                // Both axes share one scale here; the fine stages let them differ.
                candidates.push_back({scale, scale, j / frame.factor_x, i / frame.factor_y});
            }
        }
    }
    improve(best, features, candidates);
}

/// Reflected at both ends, the edge itself twice.
std::uint32_t mirror(std::int64_t position, std::int64_t size)
{
    const std::int64_t period = 2 * size;
    // The remainder of a negative number is negative in C++, hence the second step. With size 4,
    // position 4 gives 3, 5 gives 2 and -1 gives 0.
    const std::int64_t within = (position % period + period) % period;
    return std::uint32_t(within < size ? within : period - 1 - within);
}

}

// No value means that no dependable fit was found; the identity means that the frame is best left
// as it is.
std::optional<RegistrationTransform> find_registration(
    const Image& frame, const Image& source, std::uint32_t left, std::uint32_t top)
{
    const std::uint32_t longer_side = std::max(source.width(), source.height());
    if (std::min(source.width(), source.height()) < smallest_side) return std::nullopt;

    std::optional<Features> features(std::in_place, frame, source, left, top, coarse_size, 1);
    if (features->source().variance() < least_variance) return std::nullopt;
    const RegistrationTransform identity;
    // The unmoved frame is the first match, so every candidate has to beat it.
    Match best{identity, features->score(identity)};
    search_coarsely(best, *features, longer_side);
    if (best.score < doubtful_score) return std::nullopt;

    constexpr double unchanged[] = {0};
    // Sources with a longer side up to 1152 get only the first fine stage, larger ones both.
    for (const Stage& stage : std::span(fine_stages, longer_side < last_stage_from ? 1 : 2)) {
        // Must be read before `emplace`, which destroys the coarser planes.
        const double coarser = features->frame().factor_x;
        features.emplace(frame, source, left, top, stage.working_size, stage.step);
        // Finer planes show more detail and score differently. Keeping the old score would compare
        // candidates with a value from other planes.
        best.score = features->score(best.transform);
        // Far enough to cover one pixel of the coarser plane, the uncertainty left by the round
        // before: from 192 to 768 that is about 4 pixels.
        const int reach = int(std::ceil(features->frame().factor_x / coarser));
        // Moves first, then scales with moves of one pixel. With a reach of 4 this takes 81 + 225
        // candidates, where trying everything together would take 25 * 81 = 2025.
        search_registration(best, *features, unchanged, reach, 1);
        search_registration(best, *features, stage.scale_changes, 1, 1);
    }
    // Up to half a pixel each way, on the planes of the last stage.
    search_registration(best, *features, unchanged, 2, 0.25);

    // A match that passes must also remove over 30% of the unmoved frame's misfit: if the identity
    // scores 0.90, the best has to exceed 0.93.
    if (best.score < least_score) return std::nullopt;
    // Moving a whole picture costs sharpness; it must be worth it.
    return (1 - features->score(identity)) * 0.7 > 1 - best.score ? best.transform : identity;
}

// Changes the frame in place and keeps its size. The transform says where in the frame a source
// pixel is found, so the frame is resized by the inverse scale and then read at a shift.
void warp_by_registration(Image& frame, const RegistrationTransform& transform, std::uint32_t source_width,
    std::uint32_t source_height, std::uint32_t left, std::uint32_t top)
{
    const auto resized = [](std::uint32_t side, double scale) {
        return std::uint32_t(std::max(1.0, std::round(side / scale)));
    };
    const auto shift = [](double offset, double middle, double scale) {
        // Solves the formula in `places` for the resized picture. With offset 0, middle 500 and
        // scale 0.98 the shift is 500 * 0.02 / 0.98, rounded to 10: pixel 500 reads 510, which was
        // about 500 before resizing. Whole pixels allow plain copying without a second resampling.
        return std::int64_t(std::round((offset + middle * (1 - scale)) / scale));
    };
    const Image content = resample(frame, resized(frame.width(), transform.scale_x),
        resized(frame.height(), transform.scale_y), Filter::lanczos3);
    const std::int64_t shift_x = shift(transform.offset_x, left + source_width / 2.0, transform.scale_x);
    const std::int64_t shift_y = shift(transform.offset_y, top + source_height / 2.0, transform.scale_y);

    std::vector<std::uint32_t> columns(frame.width());
    // The same for every row, so it is worked out once. Places beyond the content's edge are
    // filled with its mirror image.
    for (std::uint32_t x = 0; x < frame.width(); ++x) columns[x] = mirror(x + shift_x, content.width());
    run_in_parallel(frame.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            // `content` is a separate picture, so rows of the frame can be overwritten in any
            // order.
            const std::uint8_t* from = content.row(mirror(y + shift_y, content.height()));
            std::uint8_t* to = frame.row(y);
            for (std::size_t x = 0; x < columns.size(); ++x) {
                std::memcpy(to + x * 4, from + std::size_t(columns[x]) * 4, 4);
            }
        }
    });
}
