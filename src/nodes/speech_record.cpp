#include "nodes/speech_record.h"

#include "base/time.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/running.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

SpeechJobRecord::SpeechJobRecord(AppState& state, const Json& canvas, std::string_view request_id)
    : state_(state)
    , canvas_id_(get_json_str(canvas, "id"))
    , key_(canvas_job_key(canvas_id_, request_id))
    , owner_id_(get_json_member(canvas, "ownerId"))
    , path_(resolve_canvas_job_path(state, canvas_id_, "dataflow-jobs", request_id))
{
}

std::optional<Json> SpeechJobRecord::find_result() const
{
    // Asked before, too: a request that ends meanwhile has written its answer.
    const bool was_running = is_being_ordered(state_, key_);
    const DataLock lock(state_);
    load_edit_canvas(lock, canvas_id_);
    const auto refuse_running = [&] {
        if (was_running || is_being_ordered(state_, key_)) {
            throw ApiError(409, "此语音任务仍在处理，请稍后查询");
        }
    };
    const SharedJson unwritten = find_unwritten(state_, path_);
    if (!unwritten && !is_there()) {
        refuse_running();
        return std::nullopt;
    }
    const Json record = unwritten ? *unwritten : read_json_guarded(path_);
    const Json& owner = get_json_member(record, "ownerId");
    if (owner.is_string() && owner != owner_id_) throw ApiError(404, "任务不存在");
    const Json& result = get_json_member(record, "result");
    if (!result.is_null()) return result;
    const std::string& asset_id = get_json_str(record, "assetId");
    try {
        return Json{{"asset", load_canvas_asset(state_, canvas_id_, asset_id)}};
    } catch (const ApiError&) {
        // The sound may be there without its record.
    }
    const Json canvas{{"id", canvas_id_}, {"ownerId", owner_id_}};
    for (const char* type : {"audio/mpeg", "audio/wav"}) {
        try {
            return Json{{"asset", restore_canvas_asset(lock, canvas, type, asset_id)}};
        } catch (const ApiError&) {
            // It has the other type, or never arrived.
        }
    }
    refuse_running();
    const std::string& reason = get_json_str(record, "message");
    if (get_json_str(record, "status") == "failed")
        throw ApiError(409, reason, error_code::upstream_rejected);
    throw ApiError(409, reason.empty() ? "原请求已中断，结果未知" : reason, error_code::upstream_uncertain);
}

void SpeechJobRecord::begin(const std::string& asset_id) const
{
    const DataLock lock(state_);
    load_edit_canvas(lock, canvas_id_);
    if (is_there()) throw ApiError(409, "此语音任务已提交，请勿重复调用");
    write_surely(state_, path_,
        with_owner({{"status", "running"}, {"createdAt", format_now_rfc3339()},
            {"assetId", make_optional_json_string(asset_id)}}));
}

void SpeechJobRecord::fail(const ApiError& error) const
{
    const DataLock lock(state_);
    // Without media tools nobody could be asked.
    const bool refused
        = error.code() == error_code::upstream_rejected || error.code() == error_code::media_tools_required;
    write_or_keep(state_, lock, path_,
        with_owner({{"status", refused ? "failed" : "unknown"}, {"message", error.message()}}));
}

void SpeechJobRecord::keep(const Json& result) const
{
    const DataLock lock(state_);
    write_or_keep(state_, lock, path_, with_owner({{"status", "completed"}, {"result", result}}));
}

void SpeechJobRecord::complete(const Json& result) const
{
    const DataLock lock(state_);
    load_edit_canvas(lock, canvas_id_); // it may have waited for the disk
    write_surely(state_, path_,
        with_owner({{"status", "completed"}, {"result", result}, {"billingMode", "byok"},
            {"costPoints", nullptr}, {"costCents", nullptr}, {"ledgerTxId", nullptr}}));
}

void SpeechJobRecord::forget() const
{
    forget_unwritten(state_, path_);
    std::error_code ignored;
    std::filesystem::remove(path_, ignored);
}

/// Only a certain "no" counts: else the work would be ordered a second time.
bool SpeechJobRecord::is_there() const
{
    if (identify_file(path_)) return true;
    require_data_folder(state_);
    return false;
}

Json SpeechJobRecord::with_owner(Json record) const
{
    record["ownerId"] = owner_id_;
    return record;
}
