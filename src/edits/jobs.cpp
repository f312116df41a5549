/*
 * Reserves edits of canvas pictures and lists those that have not ended; nothing is ordered here.
 * A new request has its texts and its model checked first. reserve() then takes the data lock,
 * looks for a record with the same request id and, if there is none, checks the edit against the
 * canvas and writes the record. Since the lock spans these steps, the canvas cannot change between
 * check and write, and a repeated request gets the first record instead of a second job.
 */
#include "edits/jobs.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "models/longest_prompt.h"
#include "providers/route.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "retouch/outpaint_frame.h"
#include "retouch/selection.h"

namespace {

constexpr std::uint64_t max_references = 14;

ApiError invalid_job()
{
    return {400, "生成任务参数无效"};
}

/// May be empty, unlike that of require_str_field.
const std::string& read_text(const Json& body, const char* key, std::size_t longest)
{
    const Json& text = get_json_member(body, key);
    if (!text.is_string()) require_str_field(body, key); // says so
    // Counts code points, not bytes, so the limits are the same for Chinese and English text.
    if (count_code_points(text.get_ref<const std::string&>()) > longest) throw invalid_job();
    return text.get_ref<const std::string&>();
}

// An empty instruction passes, but an empty id does not, since it is no UUID.
void check_texts(const Json& body)
{
    for (const char* key : {"requestId", "sourceItemId", "sourceAssetId"}) {
        if (!is_uuid_text(read_text(body, key, 36))) throw invalid_job();
    }
    read_text(body, "instruction", longest_prompt);
    read_text(body, "operation", 80);
    read_text(body, "modelId", 120);
}

bool has_provider(const Json& body)
{
    return !get_json_member(body, "provider").is_null();
}

void check_selection(const Json& body, const Json& source)
{
    // Both flags have to be there as booleans; a missing one is refused rather than read as false.
    if (!get_json_member(body, "localSelection").is_boolean()
        || !get_json_member(body, "fuseMaterial").is_boolean()) {
        throw invalid_job();
    }
    if (!get_json_flag(body, "localSelection")) return;
    const std::uint32_t width = require_u32_field(source, "sourceWidth");
    const std::uint32_t height = require_u32_field(source, "sourceHeight");
    // Called only for the error it throws on a bad rectangle. The record keeps the selection as
    // the body gave it.
    parse_selection_rect(get_json_member(body, "editSelection"), width, height);
}

/// What the kinds of edits allow beside each other.
void check_kind(const Json& body, const UpstreamRoute& route)
{
    const bool local = get_json_flag(body, "localSelection");
    const bool fuses = get_json_flag(body, "fuseMaterial");
    // Such an edit needs the precision tool and a local selection and excludes both fusing and a
    // provider; a body with `fuseMaterial` set as well gets 400.
    if (get_json_flag(body, "precisionEdit")
        && (get_json_str(body, "tool") != "precision" || !local || fuses || has_provider(body))) {
        throw ApiError(400, "对象编辑任务参数无效");
    }
    // The provider named in the body must agree with the protocol of the chosen model's route.
    if (get_json_str(body, "provider") == "wanx"
        && (route.protocol != "dashscope-image-inpaint" || !local || fuses)) {
        throw ApiError(400, "万相任务参数无效");
    }
}

void check_references(const Json& body, const Json& source, const Json& model)
{
    // A model can lower the limit but not raise it: 4 gives 4, 20 gives 14, and no number gives
    // 14.
    const std::uint64_t limit = std::min(
        as_unsigned(get_json_member(model, "maxReferenceImages")).value_or(max_references), max_references);
    const Json& references = get_json_array(body, "referenceAssetIds");
    const Json& known = get_json_member(source, "referenceImageAssetIds");
    // Only pictures that the source layer lists as its references are accepted. An id given twice
    // counts twice towards the limit.
    if (references.size() > limit || !std::ranges::all_of(references, [&](const Json& id) {
            return is_json_value_in_list(id, known);
        })) {
        throw ApiError(400, "参考图与当前编辑任务不符");
    }
}

void check_outpainting(const Json& body, const Json& source)
{
    const Json& offsets = get_json_member(body, "outpaint");
    const bool expands = get_json_str(body, "tool") == "expand";
    // The tool and the offsets belong together. Offsets with another tool are refused below, and
    // the tool without offsets goes on to their validation.
    if (!expands && !offsets.is_object()) return;
    if (!expands || get_json_flag(body, "localSelection") || get_json_flag(body, "fuseMaterial")
        || has_provider(body) || get_json_str(source, "kind") == "material") {
        throw ApiError(400, "扩图任务参数无效");
    }
    const std::uint32_t width = require_u32_field(source, "sourceWidth");
    validate_outpaint_offsets(width, require_u32_field(source, "sourceHeight"), offsets);
}

/// The layer that is to be fused into the source; null when the body names none.
Json find_material(const Json& canvas, const Json& body, const Json& source)
{
    const Json& id = get_json_member(body, "materialItemId");
    Json material;
    if (id.is_string()) material = find_canvas_item(canvas, id.get_ref<const std::string&>());
    const bool fits = get_json_str(material, "kind") == "material"
        && get_json_member(material, "originSelection").is_object()
        && json_equal(get_json_member(material, "sourceId"), get_json_member(source, "id"))
        && get_json_str(body, "tool") == "precision" && get_json_flag(body, "localSelection");
    // Only a fusing edit insists that the layer was extracted from this very source with a known
    // selection.
    if (get_json_flag(body, "fuseMaterial") && !fits)
        throw ApiError(400, "仅支持调整从当前图片提取的主体大小");
    return material;
}

Json build_record(const Json& canvas, const Json& body, const UpstreamRoute& route)
{
    const Json& source = find_canvas_item(canvas, get_json_str(body, "sourceItemId"));
    // If the page saw revision 7 and the canvas is at 8 by now, the edit is refused, as the checks
    // below would judge a picture that the user did not see.
    if (!json_equal(get_json_member(canvas, "revision"), get_json_member(body, "revision"))
        || !json_equal(get_json_member(source, "assetId"), get_json_member(body, "sourceAssetId"))) {
        throw ApiError(409, "画布已更新，请刷新后生成");
    }
    check_selection(body, source);
    check_kind(body, route);
    check_references(body, source, route.extra);
    check_outpainting(body, source);
    Json material = find_material(canvas, body, source);

    Json record = body;
    // update() overwrites keys of the same name, so the body cannot choose the owner or the
    // status. `source` is a copy of the layer as it is now and does not follow later changes of
    // the canvas.
    record.update(
        {{"canvasId", get_json_member(canvas, "id")}, {"ownerId", get_json_member(canvas, "ownerId")},
            {"source", source}, {"modelLabel", get_json_member(route.extra, "label")},
            {"status", job_status::reserved}, {"createdAt", format_now_rfc3339()}});
    if (!material.is_null()) record["material"] = std::move(material);
    return record;
}

/// The record that is there already for the request, or a new one.
Json reserve(AppState& state, std::string_view canvas_id, const Json& body, const UpstreamRoute& route)
{
    const DataLock lock(state);
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    const auto stored = find_job_record(lock, canvas_id, "jobs", get_json_str(body, "requestId"));
    // The canvas is checked for a new record only. A repeat is answered even if the canvas has
    // moved on since.
    if (!stored) {
        Json record = build_record(*canvas, body, route);
        write_new_job_record(lock, "jobs", record);
        return record;
    }
    if (!json_equal(get_json_member(*stored, "ownerId"), get_json_member(*canvas, "ownerId")))
        throw ApiError(404, "任务不存在");
    return *stored;
}

}

http::Response handle_create_canvas_job(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    check_texts(body);
    const UpstreamRoute route = resolve_upstream_route(state, get_json_str(body, "modelId"));
    // Only an explicit false shuts a model out; one without the key is accepted.
    if (get_json_member(route.extra, "canvasEnabled") == false) throw ApiError(400, "该模型未在画布启用");
    return http::json(201, {{"job", reserve(state, request.path("id"), body, route)}});
}

http::Response handle_list_canvas_jobs(AppState& state, const http::Request& request)
{
    Json jobs = Json::array();
    for (Json& job : list_job_records(state, request.path("id"), "jobs")) {
        const std::string& status = get_json_str(job, "status");
        // `status` refers into `job`, so it must not be read after the move.
        if (status != job_status::completed && status != job_status::failed) jobs.push_back(std::move(job));
    }
    return http::json(200, {{"jobs", std::move(jobs)}});
}
