#include "edits/pixel_operations.h"

#include "base/error.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "retouch/blend.h"
#include "retouch/magic_wand.h"
#include "retouch/selection.h"

namespace {

constexpr std::uint32_t largest_tolerance = 100;

/// The picture on the canvas that a request is about.
class Target {
public:
    Target(AppState& state, const http::Request& request, const Json& body)
        : state_(state)
        , canvas_(load_edit_canvas_locked(state, request.path("id")))
        , item_(find_canvas_item(*canvas_, require_str_field(body, "sourceItemId")))
    {
    }

    const Json& item() const { return item_; }

    /// Refuses work on a picture that has been replaced since the page saw it.
    void check_version(const Json& body, const char* refusal) const
    {
        if (!json_equal(get_json_member(item_, "assetId"), get_json_member(body, "sourceAssetId"))) {
            throw CodedApiError(409, refusal);
        }
    }

    /// The file of the asset that `value` names under `key`.
    std::string read(const Json& value, const char* key) const
    {
        return read_edit_asset(state_, *canvas_, require_str_field(value, key)).bytes;
    }

    std::optional<std::string> read_raster_mask(const Json& selection) const
    {
        const Json& id = get_json_member(selection, "rasterMaskAssetId");
        if (!id.is_string()) return std::nullopt;
        return read_edit_asset(state_, *canvas_, id.get_ref<const std::string&>()).bytes;
    }

    Json save(std::string_view png) const { return save_edit_asset(state_, *canvas_, png, "image/png"); }

    http::Response answer_with(const Image& result) const
    {
        return http::json(201,
            {{"asset", save(encode_png(result))}, {"width", result.width()}, {"height", result.height()}});
    }

private:
    AppState& state_;
    SharedJson canvas_;
    const Json& item_;
};

Image cut_out(const Image& image, const SelectionRect& rect)
{
    return crop(image, rect.x, rect.y, rect.width, rect.height);
}

}

http::Response handle_mask_composite(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Target target(state, request, body);
    target.check_version(body, "原图版本已变化");
    const std::string source = target.read(body, "sourceAssetId");
    const std::string result = target.read(body, "resultAssetId");
    const Json& mask = get_json_member(body, "mask");
    return target.answer_with(
        blend_result_through_selection(source, result, mask, target.read_raster_mask(mask)));
}

http::Response handle_magic_wand(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Target target(state, request, body);
    target.check_version(body, "原图版本已变化");
    const Json& item = target.item();
    const Image image = decode_image_limited(target.read(item, "assetId"), small_pixel_cap);
    const auto raster_mask = target.read_raster_mask(item);
    SelectionMask mask = get_json_member(item, "selection").is_object()
        ? build_selection_mask(item, image.width(), image.height(), raster_mask)
        : SelectionMask(image.width(), image.height());

    const std::uint32_t tolerance = require_u32_field(body, "tolerance");
    const std::string& mode = get_json_str(body, "mode");
    if (tolerance > largest_tolerance || (mode != "add" && mode != "subtract")) {
        throw InternalError("魔棒参数无效");
    }
    const std::uint32_t x = require_u32_field(body, "x");
    const std::uint32_t y = require_u32_field(body, "y");
    mask = magic_wand_fill(image, x, y, std::uint8_t(tolerance), mode == "subtract", std::move(mask));

    const std::optional<SelectionRect> box = mask_bounding_box(mask);
    if (!box) return http::json(200, {{"rasterMaskAssetId", nullptr}, {"selection", nullptr}});
    const Json asset = target.save(encode_mask_png(mask));
    return http::json(200, {{"rasterMaskAssetId", asset["id"]}, {"selection", box->json()}});
}

http::Response handle_extract(AppState& state, const http::Request& request)
{
    const Target target(state, request, request.json());
    const Json& item = target.item();
    const std::string source = target.read(item, "assetId");
    const auto raster_mask = target.read_raster_mask(item);
    const Image image = decode_image_limited(source, large_pixel_cap);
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
    return target.answer_with(part);
}

http::Response handle_crop(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Target target(state, request, body);
    target.check_version(body, "图片已更新，请重新裁切");
    const Image image = decode_image_limited(target.read(body, "sourceAssetId"), large_pixel_cap);
    return target.answer_with(
        cut_out(image, parse_selection_rect(get_json_member(body, "rect"), image.width(), image.height())));
}
