#include "edits/wanx.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/time.h"
#include "edits/picture_task.h"
#include "edits/place.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/shrink.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/make_room.h"
#include "records/record_lock.h"
#include "retouch/blend.h"
#include "retouch/selection.h"

namespace {

constexpr double shortest_sent_side = 512;
constexpr double longest_sent_side = 4096;

Json load_wanx_job(AppState& state, const http::Request& request)
{
    Json job = load_canvas_job(state, request.path("id"), request.path("request_id"));
    if (get_json_str(job, "provider") != "wanx") throw ApiError(404, "任务不存在");
    return job;
}

bool has(const Json& job, const char* key)
{
    return !get_json_member(job, key).is_null();
}

bool has_ended(const Json& job)
{
    const std::string& status = get_json_str(job, "status");
    return status == job_status::completed || status == job_status::failed;
}

/// The one that the edit was sent on, else the one that the settings give now.
UpstreamRoute find_route(AppState& state, const Json& job)
{
    const Json& used = get_json_member(job, "providerRef");
    if (used.is_object()) return resolve_stored_route(state, used);
    const std::string* const model_id = find_json_text(job, {"/modelId"});
    // Older edits name the service itself, which is no model of the settings.
    const bool names_model = model_id && *model_id != "wanx2.1-imageedit";
    return resolve_route_for_protocol(state, "dashscope-image-inpaint",
        names_model ? std::optional<std::string_view>(*model_id) : std::nullopt);
}

/// The picture that is edited, and the mask file of its selection.
struct Source {
    SharedJson canvas;
    std::string picture;
    std::optional<std::string> raster_mask;
};

Source read_source(AppState& state, const Json& job)
{
    const Json& layer = get_json_member(job, "source");
    Source source{.canvas = load_edit_canvas(state, get_json_str(job, "canvasId"))};
    source.picture = read_edit_asset(state, *source.canvas, require_str_field(layer, "assetId")).bytes;
    const Json& mask_id = get_json_member(layer, "rasterMaskAssetId");
    if (mask_id.is_string())
        source.raster_mask
            = read_edit_asset(state, *source.canvas, mask_id.get_ref<const std::string&>()).bytes;
    return source;
}

/// The selection with enough around it for the service to see where it belongs.
SelectionRect surround(const SelectionRect& selection, const Image& source)
{
    const double longer_side = std::max(selection.width, selection.height);
    const auto padding = std::uint64_t(std::max(64.0, std::round(longer_side * 0.2)));
    const auto spread = [&](std::uint64_t start, std::uint64_t length, std::uint64_t whole) {
        const std::uint64_t wanted = std::max<std::uint64_t>(512, length + 2 * padding);
        const std::uint64_t size = std::min(whole, wanted);
        const std::uint64_t middle = start + length / 2;
        const std::uint64_t first = middle - std::min(middle, size / 2);
        return std::pair(std::uint32_t(std::min(first, whole - size)), std::uint32_t(size));
    };
    const auto [left, width] = spread(selection.x, selection.width, source.width());
    const auto [top, height] = spread(selection.y, selection.height, source.height());
    return {left, top, width, height};
}

/// What is sent.
struct Order {
    SelectionRect context; // the part of the source, in its pixels
    FormFilePart picture;
    FormFilePart mask; // white where something may change
};

Order make_order(const Json& layer, const Source& source, const PictureLimits& limits)
{
    const PictureSlot slot({source.picture});
    const Image image = decode_image_limited(source.picture);
    const Json whole = SelectionRect{0, 0, image.width(), image.height()}.json();
    const Json& marked = get_json_member(layer, "selection");
    const SelectionRect selection
        = parse_selection_rect(marked.is_object() ? marked : whole, image.width(), image.height());
    const SelectionRect context = surround(selection, image);
    const double scale = std::min(1.0, longest_sent_side / std::max(context.width, context.height));
    const auto sent_side = [&](std::uint32_t length) {
        return std::uint32_t(std::max(shortest_sent_side, std::round(length * scale)));
    };
    const std::uint32_t width = sent_side(context.width), height = sent_side(context.height);

    Json sharp = layer;
    sharp["selection"] = selection.json();
    sharp["featherPx"] = 0;
    GreyImage mask = build_selection_mask(sharp, image.width(), image.height(), source.raster_mask);
    mask = crop(mask, context.x, context.y, context.width, context.height);
    mask = resample_nearest(mask, width, height);
    for (std::uint8_t& value : mask.values) value = value >= 128 ? 255 : 0;
    if (std::ranges::count(mask.values, 255) == 0) throw ApiError(400, "选区为空，请重新选择要修改的区域");

    const Image part = crop(image, context.x, context.y, context.width, context.height);
    // Coarser where it must be, but as large as the mask.
    const FileRules rules{
        .bytes = limits.bytes, .types = limits.types, .least_pixels = std::uint64_t(width) * height};
    return {context, encode_reference({}, resample(part, width, height, Filter::lanczos3), rules),
        {.content_type = "image/png", .bytes = std::make_shared<const std::string>(encode_grey_png(mask))}};
}

/// The number of the task; empty when the service names none.
std::string send(const Order& order, const Json& job, const UpstreamRoute& route)
{
    JsonBody body;
    Json input{{"function", "description_edit_with_mask"}, {"prompt", get_json_member(job, "instruction")},
        {"base_image_url", body.data_url(order.picture)}, {"mask_image_url", body.data_url(order.mask)}};
    body.value = {{"model", route.upstream_model_id}, {"input", std::move(input)},
        {"parameters", {{"n", 1}, {"watermark", false}}}};
    const Json reply
        = post_upstream_json(join_api_url(route.base, "/api/v1/services/aigc/image2image/image-synthesis"),
            std::move(body), route, true);
    return read_started_task(route, reply);
}

Json submit(AppState& state, const Json& reserved, const http::Request& request)
{
    const UpstreamRoute route = find_route(state, reserved);
    const Order order = make_order(
        get_json_member(reserved, "source"), read_source(state, reserved), find_model_family(route).pictures);
    const Json snapshot = build_route_snapshot(route, require_str_field(reserved, "modelId"));
    if (request.client_gone()) throw ApiError(400, "请求已取消，未提交生成");

    bool is_ours = false;
    const Json job = change_job_record(state, "jobs", reserved, [&](const Json& stored) -> Json {
        is_ours = !has(stored, "submissionStartedAt") && !has_ended(stored);
        if (!is_ours) return Json::object();
        require_room_for_order(state);
        return {{"context", order.context.json()}, {"status", job_status::running},
            {"submissionStartedAt", format_now_rfc3339()}, {"providerRef", snapshot}};
    });
    if (!is_ours) return describe_canvas_job(state, job);

    std::string task_id;
    try {
        task_id = send(order, job, route);
    } catch (const ApiError& error) {
        Json changes{{"message", error.message()}};
        if (error.code() == error_code::upstream_rejected) changes["status"] = job_status::failed;
        keep_job_changes(state, "jobs", job, changes);
        throw;
    }
    if (task_id.empty()) throw ApiError(502, "万相未返回任务编号，请核对上游原请求");
    return describe_canvas_job(state, keep_job_changes(state, "jobs", job, {{"providerTaskId", task_id}}));
}

/// The answer in its place, where the selection lets it through.
std::string put_back(const Json& job, const Source& source, std::string_view answer)
{
    const PictureSlot slot({source.picture, answer});
    const Image original = decode_image_limited(source.picture);
    const SelectionRect context
        = parse_selection_rect(get_json_member(job, "context"), original.width(), original.height());
    const Image part
        = resample(decode_image_limited(answer), context.width, context.height, Filter::lanczos3);
    Image result = original.copy();
    draw_over(result, part, context.x, context.y);
    const Json& layer = get_json_member(job, "source");
    if (get_json_member(layer, "selection").is_object()) {
        blend_through_mask(original, result,
            build_selection_mask(layer, original.width(), original.height(), source.raster_mask));
    }
    return encode_png(result);
}

}

http::Response handle_wanx_submit(AppState& state, const http::Request& request)
{
    const Json job = load_wanx_job(state, request);
    const bool is_new = !has_ended(job) && !has(job, "providerTaskId") && !has(job, "submissionStartedAt");
    return http::json(200, is_new ? submit(state, job, request) : query_wanx_job(state, job));
}

http::Response handle_wanx_status(AppState& state, const http::Request& request)
{
    return http::json(200, query_wanx_job(state, load_wanx_job(state, request)));
}

Json query_wanx_job(AppState& state, const Json& seen)
{
    const RecordLock working(state, canvas_job_key(seen));
    Json job = reload_job_record(state, "jobs", seen);
    if (has_ended(job)) return describe_canvas_job(state, job);
    if (has(job, "resultAssetId")) return place_edit_result(state, job);
    const std::string& task_id = get_json_str(job, "providerTaskId");
    if (task_id.empty()) {
        return {{"job", job}, {"message", "已保留任务；未取得上游编号的请求不会自动重复提交。"}};
    }

    const PictureTask task = ask_for_picture(state, find_route(state, job), task_id);
    if (!task.failure.empty()) {
        job = change_job_record(
            state, "jobs", job, {{"status", job_status::failed}, {"message", task.failure}});
    }
    if (task.picture.empty()) return describe_canvas_job(state, job);
    const Source source = read_source(state, job);
    const std::string result = put_back(job, source, task.picture);
    job = change_job_record(state, "jobs", job,
        {{"resultAssetId", save_edit_asset(state, *source.canvas, result, "image/png")["id"]}});
    return place_edit_result(state, job);
}
