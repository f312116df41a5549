/*
 * Puts a locally edited patch back into its picture. The record and settings are first reduced to
 * a Plan, which holds the crop the patch stands for and the area it may change. The patch is then
 * drawn into a layer the size of that area, matched in colour if wanted, adjusted and blended in
 * with soft edges. Since the checks come before any drawing, a refusal by the plan leaves the
 * source untouched.
 */
#include "retouch/patch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "base/error.h"
#include "base/parallel.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "retouch/colour_match.h"
#include "retouch/patch_settings.h"
#include "retouch/shape_error.h"
#include "retouch/soft_edge.h"

namespace {

constexpr std::uint32_t smallest_selection = 16;
constexpr double largest_growth = 4096;
constexpr double usual_feather = 5;
constexpr double widest_feather = 25;

/// What the record and the settings come down to.
struct Plan {
    EditRect context; // the crop that the model received
    EditRect area; // what the patch may change, inside the source
    Json adjustments;
    Json alignment;
    Json color_match;
    double feather; // percent of the area's shorter side
};

EditRect between(std::int64_t left, std::int64_t top, std::int64_t right, std::int64_t bottom)
{
    // Tested before the subtraction, whose negative result would turn into a huge unsigned size.
    if (left >= right || top >= bottom) throw InternalError("局部编辑合成范围无效");
    return {left, top, std::uint32_t(right - left), std::uint32_t(bottom - top)};
}

// The recorded size must equal the real one, because the rectangles are coordinates in that very
// picture.
void check_selection(const EditRect& selection, const EditRect& context, const Json& record,
    std::uint32_t width, std::uint32_t height)
{
    const std::uint32_t source_width = require_u32_field(record, "sourceWidth");
    const std::uint32_t source_height = require_u32_field(record, "sourceHeight");
    const bool in_source
        = selection.x >= 0 && selection.y >= 0 && selection.right() <= width && selection.bottom() <= height;
    const bool in_context = context.x <= selection.x && context.y <= selection.y
        && context.right() >= selection.right() && context.bottom() >= selection.bottom();
    if (source_width != width || source_height != height || selection.width < smallest_selection
        || selection.height < smallest_selection || !in_source || !in_context) {
        throw InternalError("原图尺寸、选区或上下文不一致，请重新加载图片");
    }
}

EditRect find_mask_area(
    const EditRect& context, const Json& bounds, std::uint32_t width, std::uint32_t height)
{
    // Stays the context if the bounds can't be parsed, so the assignment below must not happen
    // halfway.
    EditRect limit = context;
    try {
        limit = parse_edit_rect(bounds);
    } catch (const InternalError&) {
        // Without usable bounds the context alone limits the area.
    }
    // The common part of picture, context and bounds; it is refused when they don't overlap.
    return between(std::max({limit.x, context.x, std::int64_t(0)}),
        std::max({limit.y, context.y, std::int64_t(0)}),
        std::min({std::int64_t(width), context.right(), limit.right()}),
        std::min({std::int64_t(height), context.bottom(), limit.bottom()}));
}

EditRect grow(const EditRect& selection, const Json& growth, std::uint32_t width, std::uint32_t height)
{
    // A missing or negative growth counts as none and a fraction is dropped. The clamp comes
    // before the conversion, since a value too large for the integer type could not be converted.
    const double wanted = growth.is_number() ? std::floor(growth.get<double>()) : 0;
    const auto pixels = std::int64_t(std::clamp(wanted, 0.0, largest_growth));
    // Cut off at the picture's borders: a selection at x = 10 grown by 24 starts at 0. The context
    // is no limit here; where the patch doesn't reach, the layer stays clear.
    return between(std::max<std::int64_t>(selection.x - pixels, 0),
        std::max<std::int64_t>(selection.y - pixels, 0),
        std::min<std::int64_t>(width, selection.right() + pixels),
        std::min<std::int64_t>(height, selection.bottom() + pixels));
}

/// A crop of the fixed kind must come back with exactly its proportions.
void check_shape(const Image& patch, const EditRect& context, bool is_fixed)
{
    // Cross products compare the proportions without division: 1000 × 500 and 1024 × 512 both give
    // 512000, an exact fit.
    const std::uint64_t wide = std::uint64_t(context.height) * patch.width();
    const std::uint64_t high = std::uint64_t(context.width) * patch.height();
    // The logarithm treats too wide and too high alike. A patch of 1024 × 510 for that crop is off
    // by about 0.0039, which passes unless the crop is fixed.
    const bool fits = is_fixed ? wide == high : std::abs(std::log(double(wide) / double(high))) <= 0.005;
    if (!fits) throw ResultShapeError("模型返回图与原裁剪图比例不一致，局部图仍保留在历史中");
}

double read_feather(const Json& settings, bool is_soft_mask)
{
    const Json& value = get_json_member(settings, "featherPercent");
    const double feather = value.is_number() ? value.get<double>() : usual_feather;
    if (!(feather >= 0 && feather <= widest_feather)) throw InternalError("羽化比例必须介于 0% 和 25%");
    if (!is_soft_mask) return feather;
    // Soft masks need a visible transition, so even a setting of 0 becomes 8 percent, and more
    // than 12 is cut.
    return feather == 0 ? 8 : std::clamp(feather, 8.0, 12.0);
}

/// The order of the checks decides which refusal the user sees. The patch may still be missing.
Plan make_plan(
    const Json& record, const Json& settings, std::uint32_t width, std::uint32_t height, const Image* patch)
{
    const bool is_fixed = json_equal(get_json_member(record, "cropTransformVersion"), 1);
    const bool is_mask = get_json_flag(record, "maskInpaint");
    const EditRect selection = parse_edit_rect(get_json_member(record, "selection"));
    Plan plan;
    plan.context = parse_edit_rect(get_json_member(record, "context"));
    check_selection(selection, plan.context, record, width, height);
    // The fixed kind comes first, even for a mask: it changes exactly the selection. Other masks
    // take their recorded bounds, and plain edits the grown selection.
    plan.area = is_fixed ? selection
        : is_mask ? find_mask_area(plan.context, get_json_member(record, "compositeBounds"), width, height)
                  : grow(selection, get_json_member(record, "maskGrowPx"), width, height);

    plan.adjustments = normalize_color_adjustments(get_json_member(settings, "colorAdjustments"));
    plan.alignment = normalize_patch_alignment(get_json_member(settings, "alignment"));
    // Compared after normalizing, so an alignment that spells out the defaults is accepted like an
    // absent one.
    if (is_fixed && plan.alignment != normalize_patch_alignment(nullptr)) {
        throw InternalError("此局部裁剪使用固定变换，不能调整回贴对齐");
    }
    // Only masks insist on the shape; for other edits a differing patch is cropped by the way it
    // covers the context.
    if (patch && is_mask) check_shape(*patch, plan.context, is_fixed);
    plan.color_match = normalize_color_match(get_json_member(settings, "colorMatch"), width, height, false);
    plan.feather = read_feather(settings, is_mask && !is_fixed);
    return plan;
}

/// Where the pixels of one axis of the area come from in the patch.
struct Axis {
    struct Place {
        std::uint32_t first, second;
        double share; // of the second
    };
    std::int64_t begin = 0; // within the area; the patch covers nothing outside
    std::vector<Place> places;

    Axis(std::int64_t area_start, std::uint32_t area_size, double patch_start, double drawn_size,
        std::uint32_t patch_size)
    {
        // The overlap of area and drawn patch. Without one the loop adds no places, and `begin`
        // may then lie outside the area.
        const double from = std::max(double(area_start), patch_start);
        const double to = std::min(double(area_start) + area_size, patch_start + drawn_size);
        begin = std::int64_t(from) - area_start;
        for (double x = from; x < to; ++x) {
            // Goes from the middle of a drawn pixel back to the patch. With 512 pixels drawn as
            // 1024, pixel 10 lies at 10.5 / 2 - 0.5 = 4.75, which mixes pixel 4 with three
            // quarters of pixel 5.
            const double place
                = std::clamp((x - patch_start + 0.5) * patch_size / drawn_size - 0.5, 0.0, patch_size - 1.0);
            const auto first = std::uint32_t(place);
            places.push_back({first, std::min(first + 1, patch_size - 1), place - first});
        }
    }
};

/// The patch covers the context like a photo that fills a frame, moved and scaled by the alignment.
Image draw_layer(const Image& patch, const Plan& plan)
{
    const EditRect& context = plan.context;
    const EditRect& area = plan.area;
    const Json& alignment = plan.alignment;
    // The larger factor covers the context fully and lets the rest stick out. A patch of 512 × 512
    // on 1000 × 500 is drawn as 1000 × 1000, starting 250 above the context when it is centred.
    const double scale = alignment["scale"].get<double>()
        * std::max(double(context.width) / patch.width(), double(context.height) / patch.height());
    const double width = std::max(std::round(scale * patch.width()), 1.0);
    const double height = std::max(std::round(scale * patch.height()), 1.0);
    // Offsets are percentages of the context's size. Rounding to whole pixels matters because Axis
    // steps from this position and converts it to an integer.
    const double left = std::round(alignment["offsetX"].get<double>() * context.width / 100
        + (context.width - width) * 0.5 + double(context.x));
    const double top = std::round(alignment["offsetY"].get<double>() * context.height / 100
        + (context.height - height) * 0.5 + double(context.y));
    const Axis columns(area.x, area.width, left, width, patch.width());
    const Axis rows(area.y, area.height, top, height, patch.height());

    // Starts out transparent, and blend() passes over whatever the patch leaves that way.
    Image layer(area.width, area.height, 0);
    // Must come before the pixels are addressed, because columns.begin is no valid place when
    // nothing overlaps.
    if (columns.places.empty()) return layer;
    run_in_parallel(rows.places.size(), 16, [&](std::size_t begin, std::size_t end) {
        for (std::size_t y = begin; y < end; ++y) {
            const auto [first_row, second_row, fy] = rows.places[y];
            const std::uint8_t* upper = patch.row(first_row);
            const std::uint8_t* lower = patch.row(second_row);
            std::uint8_t* pixel
                = layer.at(std::uint32_t(columns.begin), std::uint32_t(rows.begin + std::int64_t(y)));
            for (const auto& [first, second, fx] : columns.places) {
                // The alpha is interpolated like the colours.
                for (std::size_t i = 0; i < 4; ++i) {
                    const std::size_t near = first * std::size_t(4) + i, far = second * std::size_t(4) + i;
                    *pixel++ = to_byte((lower[far] * fx + lower[near] * (1 - fx)) * fy
                        + (upper[far] * fx + upper[near] * (1 - fx)) * (1 - fy));
                }
            }
        }
    });
    return layer;
}

/// The user's own settings: hue, then saturation, contrast and brightness.
class ColourAdjustment {
public:
    explicit ColourAdjustment(const Json& settings)
        : brightness_(1 + settings["brightness"].get<double>() / 100)
        , contrast_(1 + settings["contrast"].get<double>() / 100)
        , saturation_(1 + settings["saturation"].get<double>() / 100)
    {
        const double hue = settings["hue"].get<double>();
        // Neutral settings give exactly 1 and 0, so comparing floating-point values is reliable
        // here.
        does_nothing_ = brightness_ == 1 && contrast_ == 1 && saturation_ == 1 && hue == 0;
        const double c = std::cos(hue * std::numbers::pi / 180), s = std::sin(hue * std::numbers::pi / 180);
        // The matrix that browsers use for hue-rotate().
        hue_ = {{{0.213 + 0.787 * c - 0.213 * s, 0.715 - 0.715 * c - 0.715 * s,
                     0.072 - 0.072 * c + 0.928 * s},
            {0.213 - 0.213 * c + 0.143 * s, 0.715 + 0.285 * c + 0.140 * s, 0.072 - 0.072 * c - 0.283 * s},
            {0.213 - 0.213 * c - 0.787 * s, 0.715 - 0.715 * c + 0.715 * s, 0.072 + 0.928 * c + 0.072 * s}}};
    }

    void apply(std::uint8_t* pixel) const
    {
        if (does_nothing_) return;
        double turned[3];
        for (int i = 0; i < 3; ++i) {
            // All three channels are read before the loop below overwrites the pixel.
            turned[i] = hue_[i][0] * pixel[0] + hue_[i][1] * pixel[1] + hue_[i][2] * pixel[2];
        }
        // The Rec. 709 weights for brightness. At a saturation of 0 the three channels all become
        // this grey.
        const double grey = 0.2126 * turned[0] + 0.7152 * turned[1] + 0.0722 * turned[2];
        for (int i = 0; i < 3; ++i) {
            const double saturated = (turned[i] - grey) * saturation_ + grey;
            // Contrast turns around 128 and brightness multiplies the outcome: 178 at 1.2 and 1.1
            // gives (50 * 1.2 + 128) * 1.1 = 206.8. Rounding waits until the end, so the steps
            // lose nothing in between.
            pixel[i] = to_byte(((saturated - 128) * contrast_ + 128) * brightness_);
        }
    }

private:
    bool does_nothing_;
    double brightness_, contrast_, saturation_;
    std::array<std::array<double, 3>, 3> hue_;
};

void blend(Image& source, Image& layer, const Plan& plan)
{
    const ColourAdjustment adjustment(plan.adjustments);
    const EditRect& area = plan.area;
    // A side lying on the picture's border stays hard, as there is nothing beyond it to blend
    // into. For an area of 400 × 300, 5 percent means 15 pixels.
    const SoftEdge edge(area.width, area.height,
        {area.x > 0, area.y > 0, area.right() < source.width(), area.bottom() < source.height()},
        std::min(area.width, area.height) * plan.feather / 100);
    run_in_parallel(area.height, 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            std::uint8_t* target = source.at(std::uint32_t(area.x), std::uint32_t(area.y) + y);
            std::uint8_t* pixel = layer.row(y);
            for (std::uint32_t x = 0; x < area.width; ++x, target += 4, pixel += 4) {
                if (pixel[3] == 0) continue;
                adjustment.apply(pixel);
                // The patch's own alpha and the soft edge multiply, so either can hold a pixel
                // back.
                draw_pixel(target, pixel, pixel[3] / 255.0 * edge.share(x, y));
            }
        }
    });
}

}

void check_local_edit(const Json& record, const Json& settings, std::uint32_t width, std::uint32_t height)
{
    // The plan is thrown away; only its refusals matter. Without a patch the check of its shape is
    // left out.
    make_plan(record, settings, width, height, nullptr);
}

void composite_local_edit_patch(Image& source, const Image& patch, const Json& record, const Json& settings)
{
    const Plan plan = make_plan(record, settings, source.width(), source.height(), &patch);
    Image layer = draw_layer(patch, plan);
    if (get_json_flag(plan.color_match, "enabled") && plan.color_match["strength"] != 0) {
        // Needs the source before blending, and comes before the user's adjustments so that it
        // doesn't even them out again.
        match_patch_colours(layer, source, plan.area, plan.color_match);
    }
    blend(source, layer, plan);
}

std::string composite_local_edit_patch(
    std::string_view source_bytes, std::string_view patch_bytes, const Json& record, const Json& settings)
{
    // Taken before decoding and kept until the PNG is made, so it spans the whole time the
    // pictures are in memory.
    const PictureSlot slot({source_bytes, patch_bytes});
    Image source = decode_image_limited(source_bytes);
    const Image patch = decode_image_limited(patch_bytes);
    composite_local_edit_patch(source, patch, record, settings);
    return encode_png(source);
}
