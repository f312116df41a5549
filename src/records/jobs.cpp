#include "records/jobs.h"

#include "base/error.h"
#include "base/ids.h"
#include "records/canvases.h"
#include "store/files.h"

namespace {

ApiError missing_job()
{
    return {404, "任务不存在"};
}

}

std::filesystem::path resolve_canvas_job_path(
    const AppState& state, std::string_view canvas_id, std::string_view kind, std::string_view request_id)
{
    if (!is_uuid_text(canvas_id) || !is_uuid_text(request_id)) throw ApiError(400, "画布任务编号无效");
    return validate_data_root(state.data_root,
        "ai-canvases/" + std::string(canvas_id) + "/" + std::string(kind) + "/" + std::string(request_id)
            + ".json");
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
        throw;
    }
    if (get_json_str(job, "canvasId") != canvas_id || get_json_str(job, "requestId") != request_id
        || !json_equal(get_json_member(job, "ownerId"), get_json_member(*canvas, "ownerId"))) {
        throw missing_job();
    }
    return job;
}

void save_canvas_job(AppState& state, const Json& job)
{
    const DataLock lock(state);
    const std::string& canvas_id = require_str_field(job, "canvasId");
    const std::string& request_id = require_str_field(job, "requestId");
    const SharedJson canvas = load_edit_canvas(lock, canvas_id);
    if (!json_equal(get_json_member(*canvas, "ownerId"), get_json_member(job, "ownerId")))
        throw missing_job();
    write_json_file(resolve_canvas_job_path(state, canvas_id, "jobs", request_id), job);
}
