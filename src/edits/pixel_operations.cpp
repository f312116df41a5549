#include "edits/pixel_operations.h"

#include "base/error.h"
#include "edits/canvas_picture.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "retouch/blend.h"
#include "retouch/magic_wand.h"
#include "retouch/selection.h"

namespace {

constexpr std::uint32_t largest_tolerance = 100;

http::Response answer_with(const Image& result, const CanvasPicture& target)
{
    return http::json(201,
        {{"asset", target.save(encode_png(result))}, {"width", result.width()}, {"height", result.height()}});
}

Image cut_out(const Image& image, const SelectionRect& rect)
{
    return crop(image, rect.x, rect.y, rect.width, rect.height);
}

}

http::Response handle_mask_composite(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const CanvasPicture target(state, request.path("id"), body);
    target.check_version(body, "原图版本已变化");
    const std::string source = target.read(body, "sourceAssetId");
    const std::string result = target.read(body, "resultAssetId");
    const Json& mask = get_json_member(body, "mask");
    const PictureSlot slot({source, result});
    return answer_with(
        blend_result_through_selection(source, result, mask, target.read_raster_mask(mask)), target);
}

http::Response handle_magic_wand(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const CanvasPicture target(state, request.path("id"), body);
    target.check_version(body, "原图版本已变化");
    const std::string source = target.read(target.item(), "assetId");
    const PictureSlot slot({source});
    const Image image = decode_image_limited(source);
    SelectionMask mask = target.current_selection(image.width(), image.height());

    const std::uint32_t tolerance = require_u32_field(body, "tolerance");
    const std::string& mode = get_json_str(body, "mode");
    if (tolerance > largest_tolerance || (mode != "add" && mode != "subtract")) {
        throw InternalError("魔棒参数无效");
    }
    const std::uint32_t x = require_u32_field(body, "x");
    const std::uint32_t y = require_u32_field(body, "y");
    mask = magic_wand_fill(image, x, y, std::uint8_t(tolerance), mode == "subtract", std::move(mask));

    return http::json(200, target.save_selection(mask));
}

http::Response handle_extract(AppState& state, const http::Request& request)
{
    const CanvasPicture target(state, request.path("id"), request.json());
    const Json& item = target.item();
    const std::string source = target.read(item, "assetId");
    const auto raster_mask = target.read_raster_mask(item);
    const PictureSlot slot({source});
    const Image image = decode_image_limited(source);
    const SelectionMask mask = build_selection_mask(item, image.width(), image.height(), raster_mask);
    const SelectionRect rect
        = parse_selection_rect(get_json_member(item, "selection"), image.width(), image.height());

    Image part = cut_out(image, rect);
    for (std::uint32_t y = 0; y < rect.height; ++y) {
        const std::uint8_t* selected = mask.row(rect.y + y) + rect.x;
        std::uint8_t* alpha = part.row(y) + 3;
        for (std::size_t x = 0; x < rect.width; ++x) {
            alpha[x * 4] = std::uint8_t((alpha[x * 4] * selected[x] + 127) / 255);
        }
    }
    return answer_with(part, target);
}

http::Response handle_crop(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const CanvasPicture target(state, request.path("id"), body);
    target.check_version(body, "图片已更新，请重新裁切");
    const std::string source = target.read(body, "sourceAssetId");
    const PictureSlot slot({source});
    const Image image = decode_image_limited(source);
    const SelectionRect rect
        = parse_selection_rect(get_json_member(body, "rect"), image.width(), image.height());
    return answer_with(cut_out(image, rect), target);
}
