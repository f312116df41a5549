#include "records/jobs.h"

#include <algorithm>

#include "base/describe_failure.h"
#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "records/canvases.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

Json load(
    const DataLock& lock, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    auto record = find_job_record(lock, canvas_id, kind, request_id);
    if (!record || get_json_str(*record, "canvasId") != canvas_id
        || get_json_str(*record, "requestId") != request_id
        || !json_equal(get_json_member(*record, "ownerId"), get_json_member(*canvas, "ownerId"))) {
        throw ApiError(404, kind == "outpaint" ? "扩图任务不存在" : "任务不存在");
    }
    return std::move(*record);
}

bool is_done(const Json& record)
{
    const std::string& status = get_json_str(record, "status");
    return status == job_status::completed || status == job_status::succeeded;
}

/// Older records may lack the key.
bool names_other(const Json& record, const char* key, const Json& expected)
{
    const Json& value = get_json_member(record, key);
    return value.is_string() && value != expected;
}

}

bool is_job_record_name(std::string_view name)
{
    constexpr std::string_view ending = ".json";
    if (!name.ends_with(ending)) return false;
    name.remove_suffix(ending.size());
    return std::ranges::all_of(name, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '-'
            || c == '_';
    });
}

bool is_job_record_pending(const Json& record)
{
    constexpr std::string_view ended[]
        = {job_status::completed, job_status::succeeded, job_status::failed, "cancelled", "canceled"};
    for (const char* key : {"status", "phase", "state"}) {
        const Json& status = get_json_member(record, key);
        if (status.is_string())
            return std::ranges::find(ended, status.get_ref<const std::string&>()) == std::end(ended);
    }
    return true;
}

bool does_job_record_hold_canvas(const Json& record)
{
    constexpr std::string_view ended[] = {job_status::completed, job_status::succeeded, job_status::failed};
    return std::ranges::find(ended, get_json_str(record, "status")) == std::end(ended);
}

std::filesystem::path resolve_canvas_job_path(
    const AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    if (!is_uuid_text(canvas_id) || !is_uuid_text(request_id)) throw ApiError(400, "画布任务编号无效");
    // The disk is not asked: it may be away while the record is in memory.
    return state.data_root / data_names::of_canvas(canvas_id, kind, request_id);
}

std::optional<Json> find_job_record(
    const DataLock& lock, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    const auto path = resolve_canvas_job_path(lock.state(), canvas_id, kind, request_id);
    if (const SharedJson unwritten = find_unwritten(lock.state(), path)) return *unwritten;
    auto record = read_json_if_there(path);
    if (!record) require_data_folder(lock.state()); // whoever finds none may order
    return record;
}

void write_new_job_record(const DataLock& lock, std::string_view kind, const Json& record)
{
    const std::string& canvas_id = require_str_field(record, "canvasId");
    const std::string& request_id = require_str_field(record, "requestId");
    write_surely(lock.state(), resolve_canvas_job_path(lock.state(), canvas_id, kind, request_id), record);
}

Json load_job_record(
    AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    return load(DataLock(state), canvas_id, kind, request_id);
}

Json reload_job_record(AppState& state, std::string_view kind, const Json& record)
{
    return load_job_record(state, get_json_str(record, "canvasId"), kind, get_json_str(record, "requestId"));
}

std::string canvas_job_key(std::string_view canvas_id, std::string_view request_id)
{
    return hash_id_pair(canvas_id, request_id);
}

std::string canvas_job_key(const Json& record)
{
    return canvas_job_key(get_json_str(record, "canvasId"), get_json_str(record, "requestId"));
}

Json load_canvas_job(AppState& state, std::string_view canvas_id, std::string_view request_id)
{
    return load_job_record(state, canvas_id, "jobs", request_id);
}

Json change_job_record(AppState& state, std::string_view kind, const Json& record,
    const std::function<Json(const Json& stored)>& choose_changes)
{
    const std::string& canvas_id = require_str_field(record, "canvasId");
    const std::string& request_id = require_str_field(record, "requestId");
    const DataLock lock(state);
    Json stored = load(lock, canvas_id, kind, request_id);
    if (is_done(stored)) return stored;
    const Json changes = choose_changes(stored);
    if (changes.empty()) return stored;
    stored.update(changes);
    const auto path = resolve_canvas_job_path(lock.state(), canvas_id, kind, request_id);
    write_surely(state, path, stored);
    forget_unwritten(state, path);
    return stored;
}

Json change_job_record(AppState& state, std::string_view kind, const Json& record, const Json& changes)
{
    return change_job_record(state, kind, record, [&](const Json&) { return changes; });
}

Json keep_job_changes(AppState& state, std::string_view kind, const Json& record, const Json& changes)
{
    try {
        return change_job_record(state, kind, record, changes);
    } catch (const InternalError& error) {
        if (!is_disk_refusal(error)) throw;
    }
    const std::string& canvas_id = get_json_str(record, "canvasId");
    const std::string& request_id = get_json_str(record, "requestId");
    const DataLock lock(state);
    Json known = record;
    try {
        known = find_job_record(lock, canvas_id, kind, request_id).value_or(record);
    } catch (const InternalError&) {
        // It cannot be read either.
    }
    known.update(changes);
    write_or_keep(state, lock, resolve_canvas_job_path(state, canvas_id, kind, request_id), known);
    return known;
}

std::vector<Json> list_job_records(AppState& state, std::string_view canvas_id, std::string_view kind)
{
    const DataLock lock(state);
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    const auto folder = data_path(state, data_names::of_canvas(canvas_id, kind));
    const DataFolder files = describe_failure("无法读取任务记录", [&] { return DataFolder(folder); });
    std::vector<Json> records;
    for (const std::string& name : files.names()) {
        if (!is_record_name(name)) continue;
        const SharedJson unwritten = find_unwritten(state, folder / name);
        Json record = unwritten ? *unwritten : files.read_json(name);
        if (names_other(record, "ownerId", get_json_member(*canvas, "ownerId"))
            || names_other(record, "canvasId", canvas_id)) {
            continue;
        }
        records.push_back(std::move(record));
    }
    std::ranges::stable_sort(
        records, {}, [](const Json& record) { return std::string_view(get_json_str(record, "createdAt")); });
    return records;
}
