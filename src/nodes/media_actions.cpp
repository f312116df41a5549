#include "nodes/media_actions.h"

#include <algorithm>
#include <cmath>

#include "base/describe_failure.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "nodes/hdr_frame.h"
#include "nodes/speech_jobs.h"
#include "nodes/trim.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "retouch/magic_wand.h"

namespace {

constexpr std::uint8_t wand_tolerance = 20;
constexpr double rounding = 1e-8; // of the fractions that the page works out

struct Picture {
    std::string png;
    std::uint32_t width;
    std::uint32_t height;
};

double read_crop_fraction(const Json& rect, const char* key)
{
    const Json& value = get_json_member(rect, key);
    const double fraction = value.is_number() ? value.get<double>() : NAN;
    if (!(fraction >= 0 && fraction <= 1)) throw InternalError("裁切范围无效");
    return fraction;
}

std::uint32_t start_pixel(double fraction, std::uint32_t side)
{
    return std::min(std::uint32_t((fraction + rounding) * side), side - 1);
}

std::uint32_t pixel_count(double fraction, std::uint32_t side, std::uint32_t start)
{
    return std::clamp<std::uint32_t>(std::uint32_t(std::round(fraction * side)), 1, side - start);
}

Picture crop_picture(const EditAssetFile& source, const Json& rect)
{
    const std::string bytes = read_edit_asset_file(source);
    const PictureSlot slot({bytes});
    const Image image = decode_image_limited(bytes);
    const double x = read_crop_fraction(rect, "x"), y = read_crop_fraction(rect, "y");
    const double width = read_crop_fraction(rect, "width"), height = read_crop_fraction(rect, "height");
    if (x + width > 1 + rounding || y + height > 1 + rounding || width == 0 || height == 0 || x == 1
        || y == 1) {
        throw InternalError("裁切范围无效");
    }
    const std::uint32_t left = start_pixel(x, image.width()), top = start_pixel(y, image.height());
    const Image part = crop(
        image, left, top, pixel_count(width, image.width(), left), pixel_count(height, image.height(), top));
    return {encode_png(part), part.width(), part.height()};
}

/// White where the colour is close to that of the clicked pixel and connected to it.
Picture select_by_colour(const EditAssetFile& source, const Json& click)
{
    const std::string bytes = read_edit_asset_file(source);
    const PictureSlot slot({bytes});
    const Image image = decode_image_limited(bytes);
    const std::uint32_t x = require_u32_field(click, "x"), y = require_u32_field(click, "y");
    const SelectionMask mask
        = magic_wand_fill(image, x, y, wand_tolerance, false, SelectionMask(image.width(), image.height()));
    return {describe_failure("无法编码选区", [&] { return encode_grey_png(mask); }), mask.width, mask.height};
}

}

http::Response handle_media_action(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const SharedJson canvas = load_edit_canvas(state, request.path("id"));
    const std::string& action = require_str_field(body, "action");
    const auto client_gone = [&] { return request.client_gone(); };
    if (action == "speech" || action == "transcribe") {
        return http::json(200, run_speech_job(state, *canvas, body, client_gone));
    }

    const EditAssetFile source = find_edit_asset(state, *canvas, require_str_field(body, "assetId"));
    const std::string& type = require_str_field(source.record, "mimeType");
    if (action == "trim" && (type.starts_with("audio/") || type.starts_with("video/"))) {
        return http::json(200, {{"asset", trim_media(state, *canvas, source, body, client_gone)}});
    }
    if (action == "frame" && type.starts_with("video/")) {
        const auto png = take_hdr_frame(state, source, get_json_member(body, "time"), client_gone);
        return http::json(
            200, {{"asset", png ? save_edit_asset(state, *canvas, *png, "image/png") : Json(nullptr)}});
    }
    if (action != "crop" && action != "wand") throw ApiError(400, "素材操作参数无效");
    const bool crops = action == "crop";
    if (!type.starts_with("image/")) {
        throw ApiError(400, crops ? "裁切操作需要图像" : "选区操作需要图像");
    }
    const Picture result
        = crops ? crop_picture(source, get_json_member(body, "rect")) : select_by_colour(source, body);
    return http::json(200,
        {{"asset", save_edit_asset(state, *canvas, result.png, "image/png")}, {"width", result.width},
            {"height", result.height}});
}
