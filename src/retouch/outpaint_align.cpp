/*
 * Turns a model's painting into a finished frame around the source. The result is first scaled to
 * the frame in one of three ways, depending on what the geometry records. Then it is shifted into
 * register, its colours are matched, and the source is laid over it. Each step relies on the one
 * before: colours can be compared only where both pictures show the same thing, and pasting has to
 * come last because it covers the model's version of the source.
 */
#include "retouch/outpaint_align.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/error.h"
#include "base/parallel.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "retouch/outpaint_colours.h"
#include "retouch/outpaint_frame.h"
#include "retouch/registration.h"
#include "retouch/soft_edge.h"

namespace {

void check_ratio(const Image& result, double width, double height, double tolerance)
{
    const double ratio = double(result.width()) / result.height() / (width / height);
    // Written as a negated comparison so that NaN, which 0 / 0 gives for an empty frame, is
    // refused as well.
    if (!(std::abs(ratio - 1) <= tolerance)) {
        throw InternalError("扩图结果比例与提交画幅不一致，无法准确对齐原图");
    }
}

/// The borders of margin, source and margin along one axis.
using Breaks = std::array<std::uint64_t, 4>;

// Taking 64-bit values keeps the sum of three 32-bit fields from wrapping.
Breaks add_up(std::uint64_t before, std::uint64_t source, std::uint64_t after)
{
    return {0, before, before + source, before + source + after};
}

struct Range {
    std::uint32_t start, size;
};

/// The part of the result that belongs to band `i`, at least one pixel.
Range find_in_result(const Breaks& submitted, int i, std::uint32_t size)
{
    const auto whole = double(submitted[3]);
    // Both borders are rounded from the start of the axis, so neighbouring bands meet without gap
    // or overlap. Borders 0, 100, 1124, 1224 in a result of 612 pixels become 0, 50, 562, 612.
    const double start = std::round(double(submitted[i]) * size / whole);
    const double end = std::round(double(submitted[i + 1]) * size / whole);
    if (end > start) return {std::uint32_t(start), std::uint32_t(end - start)};
    // A band that rounds to nothing still has to fill its part of the frame, so it borrows the
    // pixel at its middle. The clamp matters for an empty band at the far end, whose middle would
    // be one past the last pixel.
    const double middle = std::floor(size * (double(submitted[i] + submitted[i + 1]) / 2) / whole);
    return {std::uint32_t(std::clamp(middle, 0.0, size - 1.0)), 1};
}

/// Source and margins are stretched each on their own, so that the submitted source lands exactly on its
/// place.
Image fit_by_geometry(
    const Image& result, const Json& geometry, const Image& source, const OutpaintFrame& frame)
{
    const Json& offsets = get_json_member(geometry, "offsets");
    const std::uint32_t left = require_u32_field(offsets, "left");
    const std::uint32_t source_width = require_u32_field(geometry, "sourceWidth");
    const std::uint32_t right = require_u32_field(offsets, "right");
    const std::uint32_t top = require_u32_field(offsets, "top");
    const std::uint32_t source_height = require_u32_field(geometry, "sourceHeight");
    const std::uint32_t bottom = require_u32_field(offsets, "bottom");
    const Breaks columns = add_up(left, source_width, right), rows = add_up(top, source_height, bottom);
    check_ratio(result, double(columns[3]), double(rows[3]), 0.01);

    // The same three bands in the frame's own pixels; band i of the result is stretched to band i
    // here.
    const Breaks to_columns = {0, frame.left, std::uint64_t(frame.left) + source.width(), frame.width};
    const Breaks to_rows = {0, frame.top, std::uint64_t(frame.top) + source.height(), frame.height};
    Image fitted(frame.width, frame.height, 0);
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            const auto width = std::uint32_t(to_columns[i + 1] - to_columns[i]);
            const auto height = std::uint32_t(to_rows[j + 1] - to_rows[j]);
            // A side that was not expanded has no band in the frame.
            if (width == 0 || height == 0) continue;
            const Range x = find_in_result(columns, i, result.width()),
                        y = find_in_result(rows, j, result.height());
            // Cropping before resampling keeps the filter from mixing pixels across a band's
            // border.
            const Image cell
                = resample(crop(result, x.start, y.start, x.size, y.size), width, height, Filter::lanczos3);
            draw_over(fitted, cell, std::int64_t(to_columns[i]), std::int64_t(to_rows[j]));
        }
    }
    return fitted;
}

/// The model painted a larger canvas, and the frame is a part of it.
Image cut_out_frame(const Image& result, const Json& geometry, const OutpaintFrame& frame)
{
    const std::uint64_t width = require_u32_field(geometry, "width");
    const std::uint64_t height = require_u32_field(geometry, "height");
    const std::uint64_t left = require_u32_field(geometry, "left");
    const std::uint64_t top = require_u32_field(geometry, "top");
    const std::uint64_t frame_width = require_u32_field(geometry, "frameWidth");
    const std::uint64_t frame_height = require_u32_field(geometry, "frameHeight");
    // Products and sums of 32-bit fields fit in 64 bits, so a huge record can't wrap round and
    // pass.
    if (width * height > large_pixel_cap || width * height == 0 || frame_width * frame_height == 0
        || left + frame_width > width || top + frame_height > height) {
        throw InternalError("扩图画幅记录无效");
    }
    check_ratio(result, double(width), double(height), 0.01);
    const auto scale = [](std::uint64_t position, std::uint32_t to, std::uint64_t from) {
        return std::uint32_t(std::round(double(position) * to / double(from)));
    };
    // Both edges are scaled, not the size: a frame at 100, 1001 wide, on a canvas of 2048 shown in
    // 1024 pixels runs from 50 to 551.
    const std::uint32_t x0 = scale(left, result.width(), width),
                        x1 = scale(left + frame_width, result.width(), width);
    const std::uint32_t y0 = scale(top, result.height(), height),
                        y1 = scale(top + frame_height, result.height(), height);
    // A frame smaller than a pixel of the result can round to nothing, which could not be cropped.
    if (x0 >= x1 || y0 >= y1) throw InternalError("扩图结果尺寸不足，无法对齐原图");
    return resample(crop(result, x0, y0, x1 - x0, y1 - y0), frame.width, frame.height, Filter::lanczos3);
}

Image fit_to_frame(const Image& result, const Json& geometry, const Image& source, const OutpaintFrame& frame)
{
    // Version 1 is tested first, so its margins decide even if other fields are present. Without a
    // version or frame width the result counts as the whole frame, with a looser 2 % for its
    // proportions.
    if (json_equal(get_json_member(geometry, "version"), 1)) {
        return fit_by_geometry(result, geometry, source, frame);
    }
    if (get_json_member(geometry, "frameWidth").is_number()) return cut_out_frame(result, geometry, frame);
    check_ratio(result, frame.width, frame.height, 0.02);
    return resample(result, frame.width, frame.height, Filter::lanczos3);
}

std::uint32_t read_feather(const Json& options, const Image& source)
{
    const std::uint32_t shorter = std::min(source.width(), source.height());
    const Json& percent = get_json_member(options, "featherPercent");
    // Without a setting, an eighth of the shorter side up to 40 pixels: 200 gives 25, 1000 gives
    // 40.
    if (!percent.is_number()) return shorter < 8 ? 1 : std::min(shorter / 8, 40u);
    const double value = percent.get<double>();
    if (!(value >= 0 && value <= 25)) throw InternalError("边缘柔和度无效");
    // 5 percent of 600 pixels gives 30; large sources stop at 128.
    return std::uint32_t(std::min(std::floor(value * shorter / 100), 128.0));
}

/// Only sides that were expanded get a soft edge.
void paste_back(
    Image& frame, const Image& source, const OutpaintFrame& place, const Json& options, double feather)
{
    // The place tells only the left and top margins, so the other two are read from the options.
    const auto is_expanded
        = [&](const char* side) { return as_unsigned(get_json_member(options, side)).value_or(0) > 0; };
    const SoftEdge edge(source.width(), source.height(),
        {place.left > 0, place.top > 0, is_expanded("right"), is_expanded("bottom")}, feather);
    run_in_parallel(source.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            std::uint8_t* target = frame.at(place.left, place.top + y);
            const std::uint8_t* pixel = source.row(y);
            for (std::uint32_t x = 0; x < source.width(); ++x, target += 4, pixel += 4) {
                mix_pixel(target, pixel, edge.share(x, y));
            }
        }
    });
}

}

std::string align_outpaint_result(std::string_view source_bytes, std::string_view result, const Json& options,
    const Json& geometry, bool feather)
{
    const PictureSlot slot({source_bytes, result});
    const Image source = decode_image_limited(source_bytes);
    Image picture = decode_image_limited(result);
    // Checked against the decoded size, so that the source is known to lie within the frame before
    // pixels are addressed by its place.
    const OutpaintFrame frame = validate_outpaint_offsets(source.width(), source.height(), options);
    picture = fit_to_frame(picture, geometry, source, frame);
    // Read even when no feather is wanted, so an invalid percentage is refused either way.
    const std::uint32_t width = read_feather(options, source);

    // Without a registration the colours stay as they are too, since the comparison would set
    // unrelated pixels against each other.
    if (const auto transform = find_registration(picture, source, frame.left, frame.top)) {
        if (*transform != RegistrationTransform()) {
            warp_by_registration(picture, *transform, source.width(), source.height(), frame.left, frame.top);
        }
        match_block_colours(picture, source, frame.left, frame.top);
    }
    paste_back(picture, source, frame, options, feather ? width : 0);
    return encode_png(picture);
}
