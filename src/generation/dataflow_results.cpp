#include <algorithm>
#include <array>
#include <cmath>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "generation/binary_response.h"
#include "generation/handlers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/own_works.h"
#include "records/work_files.h"
#include "records/work_posters.h"
#include "retouch/outpaint_align.h"
#include "retouch/outpaint_frame.h"

namespace {

/// Done before anything is delivered, so that the canvas knows its works even when the delivery fails.
void note_work(AppState& state, std::string_view canvas_id, const Json& generation_id)
{
    const DataLock lock(state);
    const SharedJson stored = load_edit_canvas(lock, canvas_id);
    const Json& known = get_json_array(*stored, "generationIds");
    if (is_json_value_in_list(generation_id, known)) return;
    Json ids = known;
    ids.push_back(generation_id);
    Json canvas = *stored;
    canvas["generationIds"] = std::move(ids);
    write_canvas(lock, std::move(canvas));
}

std::vector<Json> collect_delivered_outputs(const Json& work, bool images_only)
{
    std::vector<Json> outputs;
    const Json& assets = get_json_array(work, "assets");
    for (const Json& asset : assets) {
        if (is_poster(assets, asset)) continue;
        const std::string& type = get_json_str(asset, "mimeType");
        const bool wanted = type.starts_with("image/")
            || (!images_only && (type.starts_with("video/") || type.starts_with("audio/")));
        if (wanted && get_json_str(asset, "kind") == "output") outputs.push_back(asset);
    }
    if (outputs.empty()) {
        const Json& reason = get_json_member(work, "errorMessage");
        throw ApiError(get_json_str(work, "status") == "failed" ? 422 : 409,
            reason.is_string() ? reason.get<std::string>() : "生成结果正在保存，请稍后恢复");
    }
    return outputs;
}

/// Where the frame lies in the picture that the model got: centred in the preset size nearest to its shape.
Json build_letterbox(const OutpaintFrame& frame)
{
    struct Preset {
        std::uint32_t width, height;
    };
    constexpr std::array presets{Preset{1024, 1024}, Preset{1536, 1024}, Preset{1024, 1536}};
    const double ratio = double(frame.width) / frame.height;
    const Preset preset = *std::ranges::min_element(presets, {}, [&](const Preset& candidate) {
        return std::abs(std::log(double(candidate.width) / candidate.height / ratio));
    });
    const double scale = std::min(double(preset.width) / frame.width, double(preset.height) / frame.height);
    const auto scaled
        = [&](std::uint32_t side) { return std::uint32_t(std::max(1.0, std::round(side * scale))); };
    const std::uint32_t width = scaled(frame.width), height = scaled(frame.height);
    return {{"width", preset.width}, {"height", preset.height}, {"left", (preset.width - width) / 2},
        {"top", (preset.height - height) / 2}, {"frameWidth", width}, {"frameHeight", height}};
}

struct Picture {
    std::string png;
    ImageSize size;
};

/// The model's picture as the enlarged frame, with the source in its place.
Picture align_outpaint(std::string_view source, const std::string& result, const Json& outpaint)
{
    const ImageSize size = read_image_size(source);
    const OutpaintFrame frame = validate_outpaint_offsets(size.width, size.height, outpaint);
    const bool has_mode = get_json_member(outpaint, "mode").is_string();
    const Json letterbox = has_mode ? build_letterbox(frame) : Json();
    try {
        return {align_outpaint_result(source, result, outpaint, letterbox, has_mode),
            {frame.width, frame.height}};
    } catch (const InternalError&) {
        throw ApiError(409, "模型返回的画幅无法对齐原图，请重新生成");
    }
}

Picture finish_outpaint(AppState& state, const Json& canvas, const std::string& result, const Json& outpaint)
{
    const EditAsset source = read_edit_asset(state, canvas, require_str_field(outpaint, "sourceAssetId"));
    if (get_json_str(outpaint, "mode") != "preview-raw") {
        return align_outpaint(source.bytes, result, outpaint);
    }
    const PictureSlot slot({result});
    const Image picture = decode_image_limited(result);
    return {encode_png(picture), {picture.width(), picture.height()}};
}

http::Response preview_response(Picture picture)
{
    http::Response response = binary_no_store_response(std::move(picture.png), "image/png");
    response.headers.add("x-image-width", std::to_string(picture.size.width));
    response.headers.add("x-image-height", std::to_string(picture.size.height));
    return response;
}

}

http::Response handle_dataflow_results(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string& canvas_id = request.path("id");
    const SharedJson canvas = load_edit_canvas(state, canvas_id);
    const Json work = load_own_work(state, require_str_field(body, "generationId"));
    note_work(state, canvas_id, work["id"]);

    const Json& outpaint = get_json_member(body, "outpaint");
    const std::string& mode = get_json_str(outpaint, "mode");
    Json answer{{"assets", Json::array()}};
    const auto tell_size = [&](const ImageSize& size) {
        answer["width"] = size.width;
        answer["height"] = size.height;
    };
    for (const Json& output : collect_delivered_outputs(work, !outpaint.is_null())) {
        const std::string& path = require_str_field(output, "filePath");
        // Windows that wait for the same work get the same assets.
        const std::string words = canvas_id + path + (outpaint.is_object() ? outpaint.dump() : "");
        const std::string id = parse_uuid(sha256_hex(words).substr(0, 32)).value();
        if (!outpaint.is_object() || mode == "adopt-raw") {
            const std::string& type = require_str_field(output, "mimeType");
            answer["assets"].push_back(
                share_edit_asset(state, *canvas, resolve_asset_file(state, path), type, id));
            if (outpaint.is_object()) {
                tell_size(read_image_size(read_asset_file(state, path)));
            }
            continue;
        }
        Picture picture = finish_outpaint(state, *canvas, read_asset_file(state, path), outpaint);
        if (mode == "preview" || mode == "preview-raw") return preview_response(std::move(picture));
        tell_size(picture.size);
        answer["assets"].push_back(save_edit_asset(state, *canvas, picture.png, "image/png", id));
    }
    return http::json(200, answer);
}
