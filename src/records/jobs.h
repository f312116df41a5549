#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// Records of work on one canvas, "ai-canvases/{canvasId}/{kind}/{requestId}.json". Kinds: "jobs" (edits
/// of a picture), "outpaint", "dataflow-jobs" (speech and transcription). Whether such work still runs is
/// answered in records/unfinished_work.h.
///
/// Steps of one edit take minutes and overlap: a record is never written back as it was once read. Each step
/// sets the keys that it owns with change_job_record.

/// What a record's `status` says.
namespace job_status {
inline constexpr const char* reserved = "reserved"; // nothing was ordered yet
inline constexpr const char* preparing = "preparing"; // outpaint: on the way to the provider
inline constexpr const char* running = "running";
inline constexpr const char* unknown = "unknown"; // the provider may have taken the order; nobody asks for it
inline constexpr const char* completed = "completed";
inline constexpr const char* succeeded = "succeeded"; // outpaint: the result is stored
inline constexpr const char* failed = "failed";
}

/// True for names of letters, digits, "-" and "_" before ".json". Programs that synchronise folders leave
/// others beside the records, with an older state of them.
bool is_job_record_name(std::string_view name);

/// Whether a record itself says that its work has not ended. Two rules, since the first also reads journals
/// and what older versions wrote.
/// For the end of the program: the first text among `status`, `phase` and `state` is no word for an end.
bool is_job_record_pending(const Json& record);
/// For the end of a canvas: `status` is none of the three above that end work.
bool does_job_record_hold_canvas(const Json& record);

/// Throws ApiError 400 "画布任务编号无效" unless both ids are UUIDs with hyphens.
std::filesystem::path resolve_canvas_job_path(
    const AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id);

/// The file of that id as it is, for whoever is about to make one; nothing when there is none. Throws
/// InternalError.
std::optional<Json> find_job_record(
    const DataLock& lock, std::string_view canvas_id, std::string_view kind, std::string_view request_id);

/// Writes a record that is not there yet; it names its `canvasId` and `requestId`. Throws InternalError.
void write_new_job_record(const DataLock& lock, std::string_view kind, const Json& record);

/// The record of some work on a canvas of the local user. Takes the data lock. Throws ApiError: 404
/// "任务不存在" ("扩图任务不存在" for "outpaint") when it is missing or belongs to another canvas, request or
/// owner.
Json load_job_record(
    AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id);

/// The same record again, with what others have changed meanwhile.
Json reload_job_record(AppState& state, std::string_view kind, const Json& record);

/// The key of the record for records/running.h and records/record_lock.h.
std::string canvas_job_key(std::string_view canvas_id, std::string_view request_id);
std::string canvas_job_key(const Json& record);

/// The record of a picture edit.
Json load_canvas_job(AppState& state, std::string_view canvas_id, std::string_view request_id);

/// Changes a record: reads it again and sets only the keys that `choose_changes` returns for what is stored
/// by now; without any, nothing is written. One whose work is done ("completed", "succeeded") stays as it is
/// and is not asked about. Takes the data lock for all of it. Returns what is stored then. `record` needs no
/// more than `canvasId` and `requestId`. Throws as load_job_record, and InternalError.
Json change_job_record(AppState& state, std::string_view kind, const Json& record,
    const std::function<Json(const Json& stored)>& choose_changes);
Json change_job_record(AppState& state, std::string_view kind, const Json& record, const Json& changes);

/// The same for what exists nowhere else, such as the number of a task that was just ordered. Where the disk
/// does not take it, the record stays in memory and is read from there until it is written
/// (store/unwritten.h). `record` is all that is known of the work.
Json keep_job_changes(AppState& state, std::string_view kind, const Json& record, const Json& changes);

/// All records of one kind, oldest first. Files with other names, and records of other canvases or owners,
/// are left out. Takes the data lock. Throws ApiError 400 "无法读取任务记录" and others.
std::vector<Json> list_job_records(AppState& state, std::string_view canvas_id, std::string_view kind);
