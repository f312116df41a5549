/*
 * Orders an out-painting from the provider, follows its task and places the finished picture on
 * the canvas. Submitting stores a record as preparing, calls the provider and then notes the
 * outcome. The later steps happen within status requests: each one that names a record takes it on
 * from its stored status, fetching and finishing the picture of a running task and placing that of
 * a succeeded one. The record holds the route, offsets and geometry, so this works without the
 * original request, also after a restart.
 */
#include "edits/outpaint.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/time.h"
#include "edits/outpaint_result.h"
#include "edits/picture_task.h"
#include "edits/place.h"
#include "image/decode.h"
#include "providers/dashscope_outpaint.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/make_room.h"
#include "records/record_lock.h"
#include "records/running.h"
#include "retouch/outpaint_frame.h"

namespace {

/// The only form in which a record leaves the program.
Json view(const Json& record)
{
    // Null members are left out. The provider's route and task id are not among the keys and so
    // stay inside the program.
    Json shown = Json::object();
    for (const char* key : {"requestId", "sourceItemId", "offsets", "status", "resultAssetId", "width",
             "height", "message", "warning"}) {
        const Json& value = get_json_member(record, key);
        if (!value.is_null()) shown[key] = value;
    }
    return shown;
}

/// An out-painting that is about to be ordered.
struct Order {
    // Only this part is stored; the picture and the route serve the call to the provider.
    Json record;
    std::string picture;
    UpstreamRoute route;
};

Order check_order(AppState& state, const std::string& canvas_id, const Json& body)
{
    const SharedJson canvas = load_edit_canvas(state, canvas_id);
    const std::string& request_id = require_str_field(body, "requestId");
    resolve_canvas_job_path(state, canvas_id, "outpaint", request_id); // refuses a malformed id
    const Json& source = find_canvas_item(*canvas, require_str_field(body, "sourceItemId"));
    const std::string& asset_id = require_str_field(source, "assetId");
    std::string picture = read_edit_asset(state, *canvas, asset_id).bytes;
    // The size comes from the picture's own bytes, so the offsets and the geometry fit what is
    // sent.
    const ImageSize size = read_image_size(picture);
    const Json& offsets = get_json_member(body, "offsets");
    validate_outpaint_offsets(size.width, size.height, offsets);
    Json geometry = build_outpaint_geometry(size.width, size.height, offsets);

    const std::string* model_id = find_json_text(body, {"/modelId"});
    UpstreamRoute route = resolve_route_for_protocol(state, "dashscope-image-outpaint",
        model_id ? std::optional<std::string_view>(*model_id) : std::nullopt);
    // The pointer leads into `body` or into `route.extra`, so the route may be moved only after
    // the record has been built.
    if (!model_id) model_id = find_json_text(route.extra, {"/id"});
    if (!model_id) throw ApiError(400, "扩图模型无效");
    Json record{{"requestId", request_id}, {"canvasId", canvas_id},
        {"ownerId", get_json_member(*canvas, "ownerId")}, {"sourceItemId", source["id"]},
        {"sourceAssetId", asset_id}, {"source", source}, {"offsets", offsets},
        {"geometry", std::move(geometry)}, {"providerRef", build_route_snapshot(route, *model_id)},
        {"status", job_status::preparing}, {"createdAt", format_now_rfc3339()}};
    return {std::move(record), std::move(picture), std::move(route)};
}

/// Writes the record of a new order and enters it as being placed. Returns the record that is there already,
/// else nothing.
std::optional<Json> begin(AppState& state, const Json& record, std::optional<OrderingRequest>& running)
{
    // The lock spans the search and the write, so of two requests with the same id one writes the
    // record and the other finds it.
    const DataLock lock(state);
    const std::string& canvas_id = get_json_str(record, "canvasId");
    load_edit_canvas(lock, canvas_id);
    auto stored = find_job_record(lock, canvas_id, "outpaint", get_json_str(record, "requestId"));
    if (!stored) {
        require_room_for_order(state);
        // Entered before the record is written: note_cut_off() takes a preparing record without
        // such an entry for one that was cut off.
        running.emplace(state, canvas_job_key(record));
        write_new_job_record(lock, "outpaint", record);
        return std::nullopt;
    }
    // A repeat must mean the same layer and the same offsets; otherwise its id would answer with a
    // different picture.
    for (const char* key : {"sourceItemId", "offsets"}) {
        if (!json_equal(get_json_member(*stored, key), get_json_member(record, key)))
            throw ApiError(409, "任务编号已用于其他扩图操作");
    }
    return stored;
}

/// An order that no request of this process is placing any more was cut off on its way.
Json note_cut_off(AppState& state, const Json& record)
{
    // Decides by the stored record, not by the one passed in, because the order may have gone
    // through meanwhile. An empty object then changes nothing.
    return change_job_record(state, "outpaint", record, [&](const Json& stored) -> Json {
        if (get_json_str(stored, "status") != job_status::preparing
            || is_being_ordered(state, canvas_job_key(stored))) {
            return Json::object();
        }
        // Not failed but unknown: the provider may have accepted the order before its task id
        // could be noted.
        return {{"status", job_status::unknown}, {"message", outpaint_uncertain}};
    });
}

bool can_be_decoded(std::string_view picture)
{
    // Only an InternalError counts as undecodable; any other exception goes on to the caller.
    try {
        check_image_decodes(picture);
        return true;
    } catch (const InternalError&) {
        return false;
    }
}

/// The provider's picture, once it is stored. Empty while the task runs and after it has failed; the record
/// then says which.
std::string fetch_raw_result(AppState& state, const Json& canvas, Json& record)
{
    std::string stored;
    const std::string& raw_id = get_json_str(record, "rawResultAssetId");
    if (!raw_id.empty()) stored = read_edit_asset(state, canvas, raw_id).bytes;
    // A picture stored by an earlier request is used again, so a failure after the download does
    // not need the provider a second time. One that cannot be decoded is asked for again.
    if (can_be_decoded(stored)) return stored;

    const Json& used = get_json_member(record, "providerRef");
    // The route comes from what the record noted when ordering, not from a new choice of model.
    const UpstreamRoute route = resolve_stored_route(state, used);
    PictureTask task = ask_for_picture(state, route, require_str_field(record, "providerTaskId"));
    if (!task.failure.empty()) {
        record = change_job_record(
            state, "outpaint", record, {{"status", job_status::failed}, {"message", task.failure}});
    }
    // Bytes equal to those stored are not saved again, so repeated requests for an unreadable
    // picture do not pile up assets.
    if (!task.picture.empty() && task.picture != stored) {
        const std::string_view type = image_media_type(task.picture);
        // What is no picture yet is fetched again.
        const Json id = save_edit_asset(state, canvas, task.picture, type.empty() ? "image/png" : type)["id"];
        // Assigned through the reference, so advance() finds `rawResultAssetId` in its own record
        // afterwards.
        record = change_job_record(state, "outpaint", record, {{"rawResultAssetId", id}});
    }
    return std::move(task.picture);
}

/// Goes on with a task that runs, as far as the provider has come.
Json advance(AppState& state, Json record)
{
    const RecordLock working(state, canvas_job_key(record));
    // Read again under the lock, because another status request may have finished the task since
    // the record was loaded. Without this the same result would be stored twice.
    record = reload_job_record(state, "outpaint", record);
    if (get_json_str(record, "status") != job_status::running) return record;
    const SharedJson canvas = load_edit_canvas(state, get_json_str(record, "canvasId"));
    std::string raw = fetch_raw_result(state, *canvas, record);
    // The task still runs or has failed; the record already says which.
    if (raw.empty()) return record;

    const std::string source
        = read_edit_asset(state, *canvas, require_str_field(record, "sourceAssetId")).bytes;
    const OutpaintResult result = finish_outpainting(
        source, std::move(raw), get_json_member(record, "offsets"), get_json_member(record, "geometry"));
    const ImageSize size = check_image_decodes(result.picture);
    Json changes{{"status", job_status::succeeded}, {"width", size.width}, {"height", size.height}};
    if (result.warning.empty()) {
        changes["resultAssetId"] = save_edit_asset(state, *canvas, result.picture, "image/png")["id"];
    } else {
        // With a warning the provider's picture itself becomes the result, so its asset is named
        // and no second one is stored.
        changes["resultAssetId"] = get_json_member(record, "rawResultAssetId");
        changes["warning"] = result.warning;
    }
    return change_job_record(state, "outpaint", record, changes);
}

// Gives the record the members of an ordinary canvas edit, such as an operation and an
// instruction, so that place_result() can treat it like one.
SharedJson place(AppState& state, const Json& record)
{
    const Json& offsets = get_json_member(record, "offsets");
    Json job = record;
    job.update({{"operation", "扩图"}, {"instruction", "扩展范围 " + json_value_to_string(offsets)},
        {"modelId", get_json_member(get_json_member(record, "providerRef"), "modelId")},
        {"outpaint", offsets}});
    // A record without its own copy of the layer falls back to the layer as it is on the canvas
    // now.
    if (!get_json_member(record, "source").is_object()) {
        const SharedJson canvas = load_edit_canvas(state, get_json_str(record, "canvasId"));
        job["source"] = find_canvas_item(*canvas, get_json_str(record, "sourceItemId"));
    }
    const ImageSize size{require_u32_field(record, "width"), require_u32_field(record, "height")};
    return place_result(state, job, require_str_field(record, "resultAssetId"), size);
}

Json list_unplaced(AppState& state, const std::string& canvas_id)
{
    Json tasks = Json::array();
    const SharedJson canvas = load_edit_canvas(state, canvas_id);
    const Json& layers = get_json_array(get_json_member(*canvas, "state"), "items");
    for (const Json& record : list_job_records(state, canvas_id, "outpaint")) {
        // A layer whose id is the request id counts as the placed result. Records without one are
        // listed whatever their status, failed ones included.
        if (!find_by_id(layers, get_json_str(record, "requestId"))) tasks.push_back(view(record));
    }
    return tasks;
}

}

http::Response handle_outpaint_submit(AppState& state, const http::Request& request)
{
    const Order order = check_order(state, request.path("id"), request.json());
    // The last point at which a client that has left costs nothing; after this the record is
    // written and the order goes out.
    if (request.client_gone()) throw ApiError(400, "请求已取消，未提交生成");
    // Has to outlive the call and the noting of its outcome. If it ended sooner, a status request
    // could declare the order cut off while it is still under way.
    std::optional<OrderingRequest> running;
    // A record that was there already is only shown, so a repeat does not order twice.
    if (const auto stored = begin(state, order.record, running))
        return http::json(202, {{"task", view(*stored)}});

    Json changes;
    try {
        const std::string task_id
            = submit_dashscope_outpaint(order.picture, order.route, get_json_member(order.record, "offsets"));
        changes = {{"status", job_status::running}, {"providerTaskId", task_id}};
    } catch (const InternalError& error) {
        const auto* const answer = dynamic_cast<const ApiError*>(&error);
        // Only a rejection by the provider counts as failed. After any other error, such as a
        // broken connection, a task may still exist there, hence unknown.
        const bool refused = answer && answer->code() == error_code::upstream_rejected;
        keep_job_changes(state, "outpaint", order.record,
            {{"status", refused ? job_status::failed : job_status::unknown}, {"message", error.full_text()}});
        throw;
    }
    return http::json(202, {{"task", view(keep_job_changes(state, "outpaint", order.record, changes))}});
}

http::Response handle_outpaint_status(AppState& state, const http::Request& request)
{
    const std::string& canvas_id = request.path("id");
    const auto request_id = request.query("requestId");
    if (!request_id) return http::json(200, {{"tasks", list_unplaced(state, canvas_id)}});

    Json record = load_job_record(state, canvas_id, "outpaint", *request_id);
    // A copy, since `record` is replaced and moved from below. Both conditions test the status as
    // loaded, so a record found running only by note_cut_off() is advanced at the next request.
    const std::string status = get_json_str(record, "status");
    if (status == job_status::preparing) record = note_cut_off(state, record);
    if (status == job_status::running) record = advance(state, std::move(record));
    Json body{{"task", view(record)}};
    // Done at each request for a succeeded record, not just by the one that finished it, so a
    // placing that was interrupted is made up for at the next.
    if (get_json_str(record, "status") == job_status::succeeded) body["canvas"] = *place(state, record);
    return http::json(200, body);
}
