/*
 * Works out which pixels an edit may change and puts the model's answer back into the source. The
 * answer is first scaled and drawn over a copy of the source; for masked jobs that copy is then
 * mixed into the untouched source, weighted by the mask. The mask unites the selection and all
 * region masks by their larger value, so overlaps do not add up. It is built sharp and softened
 * only when pasting.
 */
#include "retouch/precision_edit.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/parallel.h"
#include "image/blur.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "retouch/shape_error.h"

namespace {

constexpr double largest_ratio_difference = 0.01;
constexpr double usual_feather = 4;
constexpr double widest_feather = 64;
constexpr double faintest_feather = 0.3;

/// The larger value of both, pixel by pixel.
void unite(SelectionMask& mask, const SelectionMask& other)
{
    for (std::size_t i = 0; i < mask.values.size(); ++i) {
        mask.values[i] = std::max(mask.values[i], other.values[i]);
    }
}

// Only the region's alpha counts, its colours are ignored. Pixels are matched by index, hence the
// demand for equal sizes.
void add_region(const Image& region, SelectionMask& mask)
{
    if (region.width() != mask.width || region.height() != mask.height) {
        throw InternalError("对象遮罩与原图尺寸不一致");
    }
    const std::uint8_t* alpha = region.bytes().data() + 3;
    for (std::size_t i = 0; i < mask.values.size(); ++i) {
        mask.values[i] = std::max(mask.values[i], alpha[i * 4]);
    }
}

std::uint64_t area(std::uint32_t width, std::uint32_t height)
{
    return std::uint64_t(width) * height;
}

// A position that is missing or no integer counts as 0, the left or top edge.
std::int64_t read_position(const Json& frame, const char* key)
{
    const Json& value = get_json_member(frame, key);
    return value.is_number_integer() ? value.get<std::int64_t>() : 0;
}

/// The source with the model's answer over the frame that was sent.
Image draw_answer(const Image& source, Image answer, const Json& frame)
{
    const std::uint32_t sent_width = require_u32_field(frame, "outputWidth");
    const std::uint32_t sent_height = require_u32_field(frame, "outputHeight");
    const double ratio = double(answer.width()) / answer.height();
    // The area test stands first so that the division never meets a zero height. The shape may
    // differ by 1%: for 1024 x 1024 sent, an answer of 1024 x 1030 is off by about 0.6% and
    // passes, while 1024 x 1040 is off by about 1.5% and is refused.
    if (area(sent_width, sent_height) == 0 || area(sent_width, sent_height) > large_pixel_cap
        || std::abs(ratio / (double(sent_width) / sent_height) - 1) > largest_ratio_difference) {
        throw ResultShapeError("模型回图比例不一致，已保留生成结果，请在历史中查看");
    }
    const std::uint32_t width = require_u32_field(frame, "width");
    const std::uint32_t height = require_u32_field(frame, "height");
    if (area(width, height) == 0 || area(width, height) > large_pixel_cap) {
        throw InternalError("精准编辑回贴尺寸无效");
    }
    const bool is_whole_source = sent_width == source.width() && sent_height == source.height()
        && width == sent_width && height == sent_height;
    if (get_json_flag(frame, "nativeMask") && !is_whole_source) {
        throw InternalError("精准编辑蒙版尺寸与原图不一致");
    }
    // The answer may have any size of the right shape. Stretching it to the frame also absorbs the
    // small difference in ratio let through above.
    if (answer.width() != width || answer.height() != height) {
        answer = resample(answer, width, height, Filter::lanczos3);
    }
    // Drawn on a copy, because the caller still needs the unedited source as the base for its
    // blend.
    Image composite = source.copy();
    draw_over(composite, answer, read_position(frame, "x"), read_position(frame, "y"));
    return composite;
}

/// Lets the mask's edge grow outwards only.
void soften(SelectionMask& mask, const Json& feather)
{
    const double width
        = feather.is_number() ? std::clamp(feather.get<double>(), 0.0, widest_feather) : usual_feather;
    // Such a narrow feather, which includes 0 and negative values clamped to 0, leaves the mask
    // sharp.
    if (width < faintest_feather) return;
    SelectionMask soft = mask;
    blur(soft, float(width));
    // Blurring also lowers the values just inside the edge. Taking the larger of both restores
    // them, so a pixel at 255 stays fully edited.
    unite(mask, soft);
}

}

SelectionMask build_local_edit_mask(
    const AssetReader& read_asset, const Json& request, std::uint32_t width, std::uint32_t height)
{
    const bool has_selection = get_json_member(request, "selection").is_object();
    const Json& regions = get_json_array(request, "editRegions");
    // With nothing marked, the whole picture may change. This differs from marks that turn out
    // blank, which are refused at the end.
    if (!has_selection && regions.empty()) return SelectionMask(width, height, 255);

    SelectionMask mask(width, height);
    if (has_selection) {
        const Json& raster = get_json_member(request, "rasterMaskAssetId");
        std::optional<std::string> raster_mask;
        if (raster.is_string()) raster_mask = read_asset(raster.get_ref<const std::string&>());
        Json sharp = request;
        // The feather is switched off in a copy of the request, because paste_back_precision_edit
        // applies the same `featherPx` to the united mask. Otherwise the selection would be
        // softened twice and the regions once.
        sharp["featherPx"] = 0;
        mask = build_selection_mask(sharp, width, height, raster_mask);
    }
    for (const Json& region : regions) {
        const std::string bytes = read_asset(require_str_field(region, "maskAssetId"));
        const PictureSlot slot({bytes});
        add_region(decode_image_limited(bytes), mask);
    }
    if (std::all_of(mask.values.begin(), mask.values.end(), [](std::uint8_t value) { return value == 0; })) {
        throw InternalError("请先点选内容或绘制修改范围");
    }
    return mask;
}

std::string paste_back_precision_edit(
    const AssetReader& read_asset, const Json& job, std::string_view model_output)
{
    const Json& details = get_json_member(job, "source");
    const Json& frame = get_json_member(job, "precisionFrame");
    const std::string source_file = read_asset(require_str_field(details, "assetId"));
    const PictureSlot slot({source_file, model_output});
    Image source = decode_image_limited(source_file);
    const Image composite = draw_answer(source, decode_image_limited(model_output), frame);
    const bool is_masked
        = get_json_flag(job, "nativePrecisionCoverage") || json_equal(get_json_member(frame, "version"), 2);
    // Without a mask the answer has replaced everything under its frame, and the copy is already
    // the result.
    if (!is_masked) return encode_png(composite);

    SelectionMask mask = build_local_edit_mask(read_asset, details, source.width(), source.height());
    soften(mask, get_json_member(details, "featherPx"));
    run_in_parallel(source.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            const std::uint8_t* coverage = mask.row(y);
            for (std::uint32_t x = 0; x < source.width(); ++x) {
                const std::uint8_t* edited = composite.at(x, y);
                // Mask and alpha multiply: a mask value of 128 over an opaque pixel gives a weight
                // of 128 / 255, about 0.5.
                draw_pixel(source.at(x, y), edited, coverage[x] / 255.0 * (edited[3] / 255.0));
            }
        }
    });
    return encode_png(source);
}
