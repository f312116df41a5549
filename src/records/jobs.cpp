#include "records/jobs.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "records/canvases.h"
#include "store/files.h"

namespace {

CodedApiError missing_job()
{
    return {404, "任务不存在"};
}

DataFolder open_record_folder(const std::filesystem::path& folder)
{
    try {
        return DataFolder(folder);
    } catch (const InternalError& error) {
        throw InternalError("无法读取任务记录", error);
    }
}

/// A record that names another canvas or owner was copied here from elsewhere.
bool belongs_elsewhere(const Json& record, const Json& canvas, std::string_view canvas_id)
{
    const Json& owner = get_json_member(record, "ownerId");
    const Json& record_canvas = get_json_member(record, "canvasId");
    return (owner.is_string() && !json_equal(owner, get_json_member(canvas, "ownerId")))
        || (record_canvas.is_string() && record_canvas.get_ref<const std::string&>() != canvas_id);
}

}

std::filesystem::path resolve_canvas_job_path(
    const AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    if (!is_uuid_text(canvas_id) || !is_uuid_text(request_id)) throw CodedApiError(400, "画布任务编号无效");
    return with_coded_errors([&] {
        return validate_data_root(state.data_root,
            "ai-canvases/" + std::string(canvas_id) + "/" + std::string(kind) + "/" + std::string(request_id)
                + ".json");
    });
}

Json load_canvas_job(AppState& state, std::string_view canvas_id, std::string_view request_id)
{
    const DataLock lock(state);
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    const auto path = resolve_canvas_job_path(state, canvas_id, "jobs", request_id);
    Json job;
    try {
        job = read_json_guarded(path);
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) throw missing_job();
        throw coded_error_from_internal(error);
    }
    if (get_json_str(job, "canvasId") != canvas_id || get_json_str(job, "requestId") != request_id
        || !json_equal(get_json_member(job, "ownerId"), get_json_member(*canvas, "ownerId"))) {
        throw missing_job();
    }
    return job;
}

void save_canvas_job(AppState& state, const Json& job)
{
    with_coded_errors([&] {
        const DataLock lock(state);
        const std::string& canvas_id = require_str_field(job, "canvasId");
        const std::string& request_id = require_str_field(job, "requestId");
        const SharedJson canvas = load_edit_canvas(lock, canvas_id);
        if (!json_equal(get_json_member(*canvas, "ownerId"), get_json_member(job, "ownerId")))
            throw missing_job();
        write_json_file(resolve_canvas_job_path(state, canvas_id, "jobs", request_id), job);
    });
}

std::vector<Json> list_job_records(AppState& state, std::string_view canvas_id, std::string_view kind)
{
    return with_coded_errors([&] {
        const DataLock lock(state);
        const SharedJson canvas = load_edit_canvas(lock, canvas_id);
        const auto folder = validate_data_root(
            state.data_root, "ai-canvases/" + std::string(canvas_id) + "/" + std::string(kind));
        const DataFolder files = open_record_folder(folder);
        std::vector<Json> records;
        for (const std::string& name : files.names()) {
            if (!name.ends_with(".json") || !is_uuid_text(std::string_view(name).substr(0, name.size() - 5)))
                continue;
            Json record = files.read_json(name);
            if (!belongs_elsewhere(record, *canvas, canvas_id)) records.push_back(std::move(record));
        }
        std::stable_sort(records.begin(), records.end(), [](const Json& a, const Json& b) {
            return get_json_str(a, "createdAt") < get_json_str(b, "createdAt");
        });
        return records;
    });
}
