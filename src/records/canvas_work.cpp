#include "records/canvas_work.h"

#include <algorithm>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "records/journals.h"
#include "store/file_table.h"
#include "store/files.h"

namespace {

constexpr const char* job_kinds[] = {"jobs", "outpaint", "dataflow-jobs"};
constexpr std::string_view ended[] = {"completed", "succeeded", "failed"};

bool has_unfinished_job(const AppState& state, const std::string& folder)
{
    const DataFolder files(validate_data_root(state.data_root, folder));
    return std::ranges::any_of(files.names(), [&](const std::string& name) {
        if (name.ends_with(".lock")) return true;
        return name.ends_with(".json")
            && std::ranges::find(ended, get_json_str(files.read_json(name), "status")) == std::end(ended);
    });
}

bool has_unfinished_generation(const AppState& state, std::string_view canvas_id)
{
    for (const JournalFacts& journal : list_journal_facts(state, "image-generation-journals")) {
        const std::string key = journal.path.stem();
        const bool named
            = key.size() == 64 && key.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
        if (!named) continue;
        if (!journal.problem.empty()) throw InternalError(journal.problem);
        if (journal.canvas_id == canvas_id && journal.state != "finalized") return true;
    }
    return false;
}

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

/// Empty when the request has no journal, or one that does not name a generation yet.
std::string find_generation_of_request(
    const AppState& state, const std::string& owner_id, const std::string& request_id)
{
    if (request_id.empty() || request_id.size() > 200) return {};
    const std::string name = "image-generation-journals/" + hash_id_pair(owner_id, request_id) + ".json";
    const auto journal = find_journal_facts(state, validate_data_root(state.data_root, name));
    if (!journal) return {};
    if (!journal->problem.empty()) throw InternalError(journal->problem);
    if (!journal->identified) throw InternalError("画布生成回执无效，已保留等待核对");
    return valid_id_or_empty(journal->generation_id);
}

}

bool check_canvas_pending_jobs(const AppState& state, std::string_view canvas_id)
{
    const std::string folder = "ai-canvases/" + std::string(canvas_id);
    for (const char* kind : job_kinds) {
        if (has_unfinished_job(state, folder + "/" + kind)) return true;
    }
    const std::string prefix = std::string(canvas_id) + "-";
    const DataFolder canvases(validate_data_root(state.data_root, "ai-canvases"));
    const bool locked = std::ranges::any_of(canvases.names(),
        [&](const std::string& name) { return name.starts_with(prefix) && name.ends_with(".lock"); });
    return locked || has_unfinished_generation(state, canvas_id);
}

GenerationIds collect_job_generation_ids(const AppState& state, const Json& canvas)
{
    const Json& owner_id = get_json_member(canvas, "ownerId");
    const Json& canvas_id = get_json_member(canvas, "id");
    const auto folder
        = validate_data_root(state.data_root, "ai-canvases/" + get_json_str(canvas, "id") + "/jobs");
    GenerationIds ids;
    for (const std::string& name : DataFolder(folder).names()) {
        if (name.size() != 41 || !name.ends_with(".json") || !is_uuid_text(name.substr(0, 36))) continue;
        const auto job = state.shared<FileTable<JobOrigin>>().get(folder / name, read_job_origin);
        if (!json_equal(job->owner_id, owner_id) || !json_equal(job->canvas_id, canvas_id)) continue;
        std::string id = job->generation_id;
        if (id.empty())
            id = find_generation_of_request(state, get_json_str(canvas, "ownerId"), job->request_id);
        if (!id.empty()) ids.insert(std::move(id));
    }
    return ids;
}

GenerationIds collect_canvas_generation_ids(
    const AppState& state, const std::vector<std::shared_ptr<const CanvasSummary>>& canvases)
{
    GenerationIds ids;
    for (const auto& canvas : canvases) {
        for (const Json& id : get_json_array(canvas->fields, "generationIds")) {
            if (id.is_string()) ids.insert(id.get<std::string>());
        }
        ids.insert(canvas->node_generation_ids.begin(), canvas->node_generation_ids.end());
        ids.merge(collect_job_generation_ids(state, canvas->fields));
    }
    return ids;
}
