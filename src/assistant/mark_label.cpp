#include "assistant/mark_label.h"

#include <algorithm>
#include <cmath>

#include "assistant/turn_request.h"
#include "base/error.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "providers/marked_content.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"

namespace {

constexpr std::uint32_t smallest_side = 16;
constexpr std::uint32_t sent_side = 192;

/// Where a square begins that lies within the length and has `point` in its middle as far as possible.
std::uint32_t place_square(std::uint32_t point, std::uint32_t side, std::uint32_t length)
{
    return std::min(point - std::min(point, side / 2), length - side);
}

/// The square around a click with the disc that shows the click, and where in it the click is.
struct Mark {
    MarkedPicture pictures;
    std::uint32_t x;
    std::uint32_t y;
};

Mark cut_mark(const std::string& picture, std::uint32_t x, std::uint32_t y)
{
    const PictureSlot slot({picture});
    const Image image = decode_image_limited(picture);
    const std::uint32_t shorter = std::min(image.width(), image.height());
    if (shorter < smallest_side || x >= image.width() || y >= image.height()) {
        throw ApiError(400, "图片尺寸或标记位置超出范围");
    }
    // Of a large photo, that many of its own pixels would show nothing but a spot on the thing that is meant.
    const std::uint32_t side = std::min(shorter, std::max(sent_side, shorter * 24 / 100));
    const std::uint32_t left = place_square(x, side, image.width());
    const std::uint32_t top = place_square(y, side, image.height());
    const std::uint32_t sent = std::min(side, sent_side);
    const std::uint32_t sent_x = (x - left) * sent / side, sent_y = (y - top) * sent / side;
    const auto radius = std::uint32_t(std::round(float(sent) * 0.22f));
    return {{encode_png(resample(crop(image, left, top, side, side), sent, sent, Filter::area)),
                encode_png(draw_mark_circle_mask(sent, sent_x, sent_y, radius))},
        sent_x, sent_y};
}

}

Image draw_mark_circle_mask(std::uint32_t side, std::uint32_t cx, std::uint32_t cy, std::uint32_t radius)
{
    Image mask(side, side, 0);
    const std::int64_t reach = std::int64_t(radius) * radius;
    for (std::uint32_t y = 0; y < side; ++y) {
        for (std::uint32_t x = 0; x < side; ++x) {
            const std::int64_t dx = std::int64_t(x) - cx, dy = std::int64_t(y) - cy;
            if (dx * dx + dy * dy <= reach) std::fill_n(mask.at(x, y), 4, std::uint8_t(255));
        }
    }
    return mask;
}

http::Response handle_mark_label(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const SharedJson canvas = load_edit_canvas(state, request.path("id"));
    const std::uint32_t x = require_u32_field(body, "x");
    const std::uint32_t y = require_u32_field(body, "y");
    Mark mark = cut_mark(read_edit_asset(state, *canvas, require_str_field(body, "assetId")).bytes, x, y);
    if (request.client_gone()) throw ApiError(400, "请求已取消");

    const std::string instruction = "请识别白色圆形蒙版内点击位置的物体，坐标为 (" + std::to_string(mark.x)
        + ", " + std::to_string(mark.y) + ")";
    return http::json(200,
        label_marked_content(state, *canvas, std::move(mark.pictures), instruction, chosen_model_id(body)));
}
