#include "retouch/selection.h"

#include <algorithm>
#include <cstring>

#include "base/error.h"
#include "base/parallel.h"
#include "image/blur.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "retouch/selection_paths.h"

namespace {

constexpr double faintest_feather = 0.3;
constexpr double widest_feather = 64;
constexpr std::uint32_t smallest_box = 16;

void fill_base_rectangle(const Json& selection, SelectionMask& mask)
{
    if (get_json_str(selection, "selectionBase") == "empty") return;
    const Json& base = get_json_member(selection, "baseSelection");
    const SelectionRect rect = parse_selection_rect(
        base.is_object() ? base : get_json_member(selection, "selection"), mask.width, mask.height);
    for (std::uint32_t y = rect.y; y < rect.y + rect.height; ++y) {
        std::memset(mask.row(y) + rect.x, 255, rect.width);
    }
}

}

Json SelectionRect::json() const
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

SelectionRect parse_selection_rect(const Json& value, std::uint32_t image_width, std::uint32_t image_height)
{
    SelectionRect rect;
    rect.x = require_u32_field(value, "x");
    rect.y = require_u32_field(value, "y");
    rect.width = require_u32_field(value, "width");
    rect.height = require_u32_field(value, "height");
    if (rect.width == 0 || rect.height == 0 || std::uint64_t(rect.x) + rect.width > image_width
        || std::uint64_t(rect.y) + rect.height > image_height) {
        throw InternalError("选区超出图片范围");
    }
    return rect;
}

SelectionMask build_selection_mask(const Json& selection, std::uint32_t width, std::uint32_t height,
    std::optional<std::string_view> raster_mask)
{
    if (get_json_member(selection, "selection").is_null()) throw InternalError("请先建立选区");
    SelectionMask mask = raster_mask ? decode_mask_to_size(*raster_mask, large_pixel_cap, width, height)
                                     : SelectionMask(width, height);
    fill_base_rectangle(selection, mask);
    paint_mask_paths(get_json_member(selection, "maskPaths"), mask);
    const Json& feather = get_json_member(selection, "featherPx");
    if (feather.is_number() && feather.get<double>() >= faintest_feather) {
        blur(mask, float(std::min(feather.get<double>(), widest_feather)));
    }
    return mask;
}

std::string encode_mask_png(const SelectionMask& mask)
{
    Image image(mask.width, mask.height);
    run_in_parallel(mask.values.size(), 1 << 20, [&](std::size_t begin, std::size_t end) {
        std::uint8_t* pixels = image.bytes().data();
        for (std::size_t i = begin; i < end; ++i) {
            const std::uint8_t pixel[4] = {255, 255, 255, mask.values[i]};
            std::memcpy(pixels + i * 4, pixel, 4);
        }
    });
    return encode_png(image);
}

SelectionMask decode_mask_to_size(
    std::string_view bytes, std::uint64_t pixel_cap, std::uint32_t width, std::uint32_t height)
{
    const PictureSlot slot({bytes});
    const Image image = decode_image_limited(bytes, pixel_cap);
    const std::uint8_t* pixels = image.bytes().data();
    std::uint8_t faintest = 255;
    for (std::size_t i = 0; i < image.pixel_count(); ++i) faintest = std::min(faintest, pixels[i * 4 + 3]);
    const int channel = faintest < 255 ? 3 : 0;
    SelectionMask mask(image.width(), image.height());
    for (std::size_t i = 0; i < mask.values.size(); ++i) mask.values[i] = pixels[i * 4 + channel];
    return mask.width == width && mask.height == height ? mask : resample_nearest(mask, width, height);
}

std::optional<SelectionRect> mask_bounding_box(const SelectionMask& mask)
{
    std::uint32_t left = mask.width, right = 0, top = mask.height, bottom = 0;
    const auto is_selected = [](std::uint8_t value) { return value > 0; };
    for (std::uint32_t y = 0; y < mask.height; ++y) {
        const std::uint8_t* begin = mask.row(y);
        const std::uint8_t* end = begin + mask.width;
        const std::uint8_t* first = std::find_if(begin, end, is_selected);
        if (first == end) continue;
        while (end[-1] == 0) --end;
        left = std::min(left, std::uint32_t(first - begin));
        right = std::max(right, std::uint32_t(end - begin));
        top = std::min(top, y);
        bottom = y + 1;
    }
    if (left >= right) return std::nullopt;

    const auto grow = [](std::uint32_t first, std::uint32_t last, std::uint32_t size) {
        const std::uint32_t begin = std::min(first, size > smallest_box ? size - smallest_box : 0);
        return std::pair(begin, std::min(std::max(last - begin, smallest_box), size - begin));
    };
    const auto [x, width] = grow(left, right, mask.width);
    const auto [y, height] = grow(top, bottom, mask.height);
    return SelectionRect{x, y, width, height};
}
