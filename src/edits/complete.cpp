/*
 * Brings a canvas edit from a finished generation to a picture placed on the canvas. A request
 * either reports how the job went or asks for it, and the latter also tries to recover a
 * generation that was ordered. Both ways lead to complete(), which, under a lock for the job,
 * finishes the picture as the edit wants it, stores it as an asset and has it placed. The job
 * record keeps the progress, so a repeated call goes on where the last one stopped.
 */
#include "edits/complete.h"

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "edits/outpaint_result.h"
#include "edits/place.h"
#include "edits/wanx.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/own_works.h"
#include "records/record_lock.h"
#include "records/work_files.h"
#include "results/recover.h"
#include "retouch/blend.h"
#include "retouch/precision_edit.h"

namespace {

// Counted in code points, not bytes, so a cut never splits a character of several bytes.
constexpr std::size_t longest_message = 1000;

std::string cut_message(const std::string& message)
{
    return std::string(first_code_points(message, longest_message));
}

// Returns the first output image as a reference into `work`, which must therefore outlive the
// result. Having none yet is answered with 409, so that the page can ask again.
const Json& find_output_picture(const Json& work)
{
    const Json& assets = get_json_array(work, "assets");
    const auto output = std::ranges::find_if(assets, [](const Json& asset) {
        return get_json_str(asset, "kind") == "output"
            && get_json_str(asset, "mimeType").starts_with("image/");
    });
    if (output == assets.end()) throw ApiError(409, "生成结果正在保存，请稍后恢复");
    return *output;
}

/// A work's picture, finished as the edit wants it.
class EditedPicture {
public:
    // Does all the finishing at once; store() only encodes and saves. It keeps references to the
    // job and into it, so the job must outlive the object.
    EditedPicture(AppState& state, const Json& job, const Json& output)
        : state_(state)
        , job_(job)
        , source_(get_json_member(job, "source"))
        , canvas_(load_edit_canvas(state, get_json_str(job, "canvasId")))
        , picture_(read_asset_file(state, require_str_field(output, "filePath")))
    {
        // A precision edit with a frame is pasted back into its source, unless the output is
        // marked as composited already. Without a frame it falls through to the outpainting
        // branch, if the job has such data. Blending through a selection is only for edits that
        // are not precise.
        const bool precise = get_json_flag(job, "precisionEdit");
        if (precise && !get_json_member(job, "precisionFrame").is_null()) {
            if (!get_json_flag(output, "precisionComposite"))
                picture_ = paste_back_precision_edit(reader(), job, picture_);
        } else if (get_json_member(job, "outpaint").is_object()) {
            OutpaintResult result = finish_outpainting(
                read_source(), std::move(picture_), get_json_member(job, "outpaint"), Json());
            picture_ = std::move(result.picture);
            warning_ = std::move(result.warning);
        }
        if (get_json_flag(job, "localSelection") && !precise) blend();
    }

    /// Stores it and returns what the edit's record is to say about it.
    Json store() const
    {
        Json changes{{"resultAssetId", save_edit_asset(state_, *canvas_, as_png(), "image/png")["id"]}};
        if (!warning_.empty()) changes["message"] = warning_;
        return changes;
    }

private:
    // The reader captures `this`, so it must not be kept longer than the object.
    AssetReader reader() const
    {
        return [this](const std::string& id) { return read_edit_asset(state_, *canvas_, id).bytes; };
    }

    std::string read_source() const { return reader()(require_str_field(source_, "assetId")); }

    // Lets the result show only through a selection. The source's own selection and mask are used
    // if there is one; otherwise, and for a moved thing, the job's `editSelection` with no
    // feathering.
    void blend()
    {
        const Json frame{{"selection", get_json_member(job_, "editSelection")}, {"featherPx", 0}};
        // A thing that was moved left what was selected; the frame holds both of its places.
        const bool is_moved = get_json_flag(job_, "fuseMaterial");
        const bool marked = !is_moved && get_json_member(source_, "selection").is_object();
        const Json& mask_id = get_json_member(source_, "rasterMaskAssetId");
        std::optional<std::string> mask;
        if (!is_moved && mask_id.is_string()) mask = reader()(mask_id.get_ref<const std::string&>());
        const std::string source = read_source();
        const PictureSlot slot({source, picture_});
        picture_
            = encode_png(blend_result_through_selection(source, picture_, marked ? source_ : frame, mask));
    }

    // A PNG is kept byte for byte once it proves decodable; any other format is decoded and
    // encoded anew.
    std::string as_png() const
    {
        if (image_media_type(picture_) != "image/png") {
            const PictureSlot slot({picture_});
            return encode_png(decode_image_limited(picture_));
        }
        check_image_decodes(picture_);
        return picture_;
    }

    AppState& state_;
    const Json& job_;
    const Json& source_;
    SharedJson canvas_;
    std::string picture_;
    std::string warning_;
};

Json complete(AppState& state, Json job, const std::string& generation_id)
{
    // The record is read again under the lock, because another call may have finished the job
    // while this one waited. In that case its result is described and nothing is stored twice.
    const RecordLock working(state, canvas_job_key(job));
    job = reload_job_record(state, "jobs", job);
    if (get_json_str(job, "status") == job_status::completed) return describe_canvas_job(state, job);

    const Json work = load_own_work(state, generation_id);
    // Keeps a generation made with another model from being attached to this job.
    if (!json_equal(get_json_member(work, "modelId"), get_json_member(job, "modelId")))
        throw ApiError(400, "生成结果不存在或与任务模型不符");
    const Json& output = find_output_picture(work);
    // Saved before placing. If placing fails, the next call finds the asset's id and goes straight
    // to placing, without a second asset.
    if (get_json_str(job, "resultAssetId").empty()) {
        job = change_job_record(state, "jobs", job, EditedPicture(state, job, output).store());
    }
    return place_edit_result(state, job, {{"generationId", generation_id}});
}

/// Nothing changes what has ended.
Json report(AppState& state, const Json& job, Json changes)
{
    // The decision is made on the stored record, not on the caller's copy, which may be older. An
    // empty object changes nothing.
    return change_job_record(state, "jobs", job, [&](const Json& stored) {
        return get_json_str(stored, "status") == job_status::failed ? Json::object() : changes;
    });
}

/// Finishes an edit whose generation was ordered, as far as it has come.
Json recover(AppState& state, const Json& job)
{
    auto journal
        = find_recovery_journal(state, require_str_field(job, "ownerId"), get_json_str(job, "requestId"));
    // Without a journal there is nothing to recover, so the record is described as it stands now.
    if (!journal) return describe_canvas_job(state, reload_job_record(state, "jobs", job));
    const Json reply = recover_generation(state, std::move(*journal));
    const Json& work = get_json_member(reply, "generation");
    if (get_json_str(work, "status") == "failed") {
        const std::string& reason = get_json_str(work, "errorMessage");
        return describe_canvas_job(state,
            report(state, job,
                {{"status", job_status::failed},
                    {"message", reason.empty() ? "生成任务失败" : cut_message(reason)}}));
    }
    const std::string& id = get_json_str(work, "id");
    // No id means that there is no finished work to place yet; the job is described unchanged and
    // can be asked for again.
    return id.empty() ? describe_canvas_job(state, job) : complete(state, job, id);
}

}

http::Response handle_report_canvas_job(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json job = load_canvas_job(state, request.path("id"), request.path("request_id"));
    // Comes before the action is looked at, so a late "failed" or "running" can't undo a completed
    // job.
    if (get_json_str(job, "status") == job_status::completed)
        return http::json(200, describe_canvas_job(state, job));

    const std::string& action = get_json_str(body, "action");
    if (action == "complete")
        return http::json(200, complete(state, job, require_str_field(body, "generationId")));
    // The action's text becomes the status directly, so anything but "failed" and "running" must
    // be refused before report() is reached.
    Json changes{{"status", action}};
    if (action == "failed") {
        const std::string* const message = find_json_text(body, {"/message"});
        changes["message"] = message ? cut_message(*message) : "生成失败";
    } else if (action != "running") {
        throw ApiError(400, "任务参数无效");
    }
    return http::json(200, describe_canvas_job(state, report(state, job, std::move(changes))));
}

http::Response handle_get_canvas_job(AppState& state, const http::Request& request)
{
    const Json job = load_canvas_job(state, request.path("id"), request.path("request_id"));
    // Asked before the check for completion, so these jobs go to query_wanx_job whatever their
    // status.
    if (get_json_str(job, "provider") == "wanx") return http::json(200, query_wanx_job(state, job));
    if (get_json_str(job, "status") == job_status::completed)
        return http::json(200, describe_canvas_job(state, job));
    return http::json(200, recover(state, job));
}
