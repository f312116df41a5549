#include "image/resample.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "base/parallel.h"
#include "image/vectors.h"

namespace {

/// The source pixels that make up one new pixel: `weights[first_weight]` belongs to the pixel `begin`.
struct Taps {
    std::uint32_t begin;
    std::uint32_t count;
    std::size_t first_weight;
};

struct Axis {
    std::vector<Taps> taps;
    std::vector<float> weights;

    void add(std::uint32_t begin, const std::vector<double>& values)
    {
        double sum = 0;
        for (const double value : values) sum += value;
        taps.push_back({begin, std::uint32_t(values.size()), weights.size()});
        for (const double value : values) weights.push_back(float(value / sum));
    }
};

double triangle(double x)
{
    return std::max(0.0, 1 - std::abs(x));
}

double lanczos3(double x)
{
    if (x == 0) return 1;
    if (std::abs(x) >= 3) return 0;
    const double angle = x * std::numbers::pi;
    return std::sin(angle) / angle * std::sin(angle / 3) / (angle / 3);
}

/// Weighs every source pixel by how much of it lies under the new one.
Axis average_area(std::uint32_t source, std::uint32_t target)
{
    Axis axis;
    const double ratio = double(source) / target;
    std::vector<double> values;
    for (std::uint32_t i = 0; i < target; ++i) {
        const double left = i * ratio;
        const double right = std::min(left + ratio, double(source));
        const auto begin = std::uint32_t(left);
        values.clear();
        for (std::uint32_t pixel = begin; pixel < right; ++pixel) {
            values.push_back(std::min(right, pixel + 1.0) - std::max(left, double(pixel)));
        }
        axis.add(begin, values);
    }
    return axis;
}

Axis weigh(std::uint32_t source, std::uint32_t target, Filter filter)
{
    if (filter == Filter::area && target < source) return average_area(source, target);
    Axis axis;
    const auto kernel = filter == Filter::lanczos3 ? lanczos3 : triangle;
    const double ratio = double(source) / target;
    const double widening = std::max(ratio, 1.0);
    const double reach = (filter == Filter::lanczos3 ? 3 : 1) * widening;
    std::vector<double> values;
    for (std::uint32_t i = 0; i < target; ++i) {
        const double centre = (i + 0.5) * ratio;
        const auto begin = std::uint32_t(std::clamp(std::floor(centre - reach), 0.0, source - 1.0));
        const auto end = std::uint32_t(std::clamp(std::ceil(centre + reach), begin + 1.0, double(source)));
        values.clear();
        for (std::uint32_t pixel = begin; pixel < end; ++pixel) {
            values.push_back(kernel((pixel + 0.5 - centre) / widening));
        }
        axis.add(begin, values);
    }
    return axis;
}

/// One pixel with its four channels, which the processor handles in one step.
using Pixel = float __attribute__((vector_size(16)));

/// Whether nothing shines through the rows that make up one new row. They are about to be summed anyway, so
/// looking at them first takes little time.
FOR_WIDE_PROCESSORS bool are_opaque(const Image& source, const Taps& taps)
{
    std::uint32_t common = UINT32_MAX; // the bits that all pixels have
    for (std::uint32_t tap = 0; tap < taps.count; ++tap) {
        const std::uint8_t* const row = source.row(taps.begin + tap);
        for (std::size_t x = 0; x < source.width(); ++x) {
            std::uint32_t pixel;
            std::memcpy(&pixel, row + x * 4, sizeof pixel);
            common &= pixel;
        }
    }
    return reinterpret_cast<const std::uint8_t*>(&common)[3] == 255;
}

/// The weighted sum of the rows that make up one new row.
FOR_WIDE_PROCESSORS void sum_rows(
    const Image& source, const Axis& rows, const Taps& taps, std::vector<Pixel>& output)
{
    constexpr std::size_t block = 4096; // of channels: the sums stay in the fastest cache
    auto* sums = reinterpret_cast<float*>(output.data());
    const std::size_t size = std::size_t(source.width()) * 4;
    for (std::size_t begin = 0; begin < size; begin += block) {
        const std::size_t end = std::min(begin + block, size);
        std::fill(sums + begin, sums + end, 0.f);
        for (std::uint32_t tap = 0; tap < taps.count; ++tap) {
            const std::uint8_t* row = source.row(taps.begin + tap);
            const float weight = rows.weights[taps.first_weight + tap];
            for (std::size_t i = begin; i < end; ++i) sums[i] += weight * row[i];
        }
    }
}

/// The same with colours that count as much as they can be seen.
FOR_WIDE_PROCESSORS void sum_transparent_rows(
    const Image& source, const Axis& rows, const Taps& taps, std::vector<Pixel>& output)
{
    std::ranges::fill(output, Pixel{});
    for (std::uint32_t tap = 0; tap < taps.count; ++tap) {
        const std::uint8_t* from = source.row(taps.begin + tap);
        const float weight = rows.weights[taps.first_weight + tap] / 255;
        for (Pixel& sum : output) {
            sum += weight * float(from[3]) * Pixel{float(from[0]), float(from[1]), float(from[2]), 255};
            from += 4;
        }
    }
}

FOR_WIDE_PROCESSORS void sum_columns(
    const std::vector<Pixel>& row, const Axis& columns, bool opaque, std::uint8_t* output)
{
    constexpr Pixel darkest = {0, 0, 0, 0}, brightest = {255, 255, 255, 255}, half = {0.5, 0.5, 0.5, 0.5};
    for (const Taps& taps : columns.taps) {
        Pixel sum = opaque ? half : darkest;
        const float* weights = &columns.weights[taps.first_weight];
        for (std::uint32_t tap = 0; tap < taps.count; ++tap) sum += weights[tap] * row[taps.begin + tap];
        if (!opaque) {
            const float share = sum[3] < 0.5f ? 0 : 255 / sum[3];
            sum = sum * Pixel{share, share, share, 1} + half;
        }
        sum = sum < darkest ? darkest : sum;
        sum = sum > brightest ? brightest : sum;
        for (int i = 0; i < 4; ++i) *output++ = std::uint8_t(sum[i]);
    }
}

/// The source position of every new pixel along one axis.
std::vector<std::uint32_t> nearest_positions(std::uint32_t source, std::uint32_t target)
{
    std::vector<std::uint32_t> positions(target);
    for (std::uint64_t i = 0; i < target; ++i) {
        positions[i] = std::uint32_t((2 * i + 1) * source / (2ull * target));
    }
    return positions;
}

template <std::size_t pixel_size, class Picture>
void pick_nearest(const Picture& source, std::uint32_t source_width, std::uint32_t source_height,
    Picture& target, std::uint32_t width, std::uint32_t height)
{
    const auto columns = nearest_positions(source_width, width);
    const auto rows = nearest_positions(source_height, height);
    run_in_parallel(height, 64, [&](std::size_t begin, std::size_t end) {
        for (std::size_t y = begin; y < end; ++y) {
            const std::uint8_t* from = source.row(rows[y]);
            std::uint8_t* to = target.row(std::uint32_t(y));
            for (std::size_t x = 0; x < width; ++x) {
                std::memcpy(to + x * pixel_size, from + columns[x] * pixel_size, pixel_size);
            }
        }
    });
}

}

Image resample(const Image& source, std::uint32_t width, std::uint32_t height, Filter filter)
{
    if (source.width() == width && source.height() == height) return source.copy();
    Image target(width, height);
    if (filter == Filter::nearest) {
        pick_nearest<4>(source, source.width(), source.height(), target, width, height);
        return target;
    }
    const Axis columns = weigh(source.width(), width, filter);
    const Axis rows = weigh(source.height(), height, filter);
    run_in_parallel(height, 8, [&](std::size_t begin, std::size_t end) {
        std::vector<Pixel> sums(source.width());
        for (std::size_t y = begin; y < end; ++y) {
            const bool opaque = are_opaque(source, rows.taps[y]);
            (opaque ? sum_rows : sum_transparent_rows)(source, rows, rows.taps[y], sums);
            sum_columns(sums, columns, opaque, target.row(std::uint32_t(y)));
        }
    });
    return target;
}

GreyImage resample_nearest(const GreyImage& source, std::uint32_t width, std::uint32_t height)
{
    GreyImage target(width, height);
    pick_nearest<1>(source, source.width, source.height, target, width, height);
    return target;
}

FittedSize fit_within(
    std::uint32_t width, std::uint32_t height, std::uint32_t box_width, std::uint32_t box_height)
{
    const double factor = std::min(double(box_width) / width, double(box_height) / height);
    const auto scale
        = [&](std::uint32_t side) { return std::uint32_t(std::max(1.0, std::round(side * factor))); };
    return {scale(width), scale(height)};
}
