#include "records/canvas_works.h"

#include "base/error.h"
#include "base/ids.h"
#include "records/journals.h"
#include "store/data_folder.h"
#include "store/file_table.h"
#include "store/files.h"

namespace {

/// What is asked of the job records again and again.
struct JobOrigin {
    Json owner_id;
    Json canvas_id;
    std::string request_id;
    std::string generation_id; // empty when the record has no valid one
};

std::string valid_id_or_empty(const std::string& id)
{
    return is_uuid_text(id) ? id : std::string();
}

JobOrigin read_job_origin(const std::filesystem::path& path, FileIdentity& identity)
{
    const Json job = read_json_guarded(path, &identity);
    return {get_json_member(job, "ownerId"), get_json_member(job, "canvasId"), get_json_str(job, "requestId"),
        valid_id_or_empty(get_json_str(job, "generationId"))};
}

/// Empty when the request has no journal, or one that does not name a work yet.
std::string find_work_of_request(
    const AppState& state, const std::string& owner_id, const std::string& request_id)
{
    const auto journal = find_request_journal_facts(state, owner_id, request_id);
    if (!journal) return {};
    if (!journal->problem.empty()) throw InternalError(journal->problem);
    if (!journal->identified) throw InternalError("画布生成回执无效，已保留等待核对");
    return valid_id_or_empty(journal->generation_id);
}

}

WorkIds collect_job_work_ids(const AppState& state, const Json& canvas)
{
    const Json& owner_id = get_json_member(canvas, "ownerId");
    const Json& canvas_id = get_json_member(canvas, "id");
    const auto folder = data_path(state, data_names::of_canvas(get_json_str(canvas, "id"), "jobs"));
    WorkIds ids;
    for (const std::string& name : DataFolder(folder).names()) {
        if (!is_record_name(name)) continue;
        const auto job = state.shared<FileTable<JobOrigin>>().get(folder / name, read_job_origin);
        if (!json_equal(job->owner_id, owner_id) || !json_equal(job->canvas_id, canvas_id)) continue;
        std::string id = job->generation_id;
        if (id.empty()) id = find_work_of_request(state, get_json_str(canvas, "ownerId"), job->request_id);
        if (!id.empty()) ids.insert(std::move(id));
    }
    return ids;
}

WorkIds collect_canvas_work_ids(const AppState& state,
    const std::vector<std::shared_ptr<const CanvasSummary>>& canvases, UnreadableFiles* unreadable)
{
    WorkIds ids;
    for (const auto& canvas : canvases) {
        for (const Json& id : get_json_array(canvas->fields, "generationIds")) {
            if (id.is_string()) ids.insert(id.get<std::string>());
        }
        ids.insert(canvas->node_work_ids.begin(), canvas->node_work_ids.end());
        try {
            ids.merge(collect_job_work_ids(state, canvas->fields));
        } catch (const InternalError&) {
            if (!unreadable) throw;
            unreadable->push_back(data_names::of_canvas(get_json_str(canvas->fields, "id"), "jobs"));
        }
    }
    return ids;
}
