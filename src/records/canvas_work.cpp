#include "records/canvas_work.h"

#include <algorithm>

#include "base/error.h"
#include "base/json.h"
#include "records/journals.h"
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

bool has_unfinished_generation(AppState& state, std::string_view canvas_id)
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

}

bool check_canvas_pending_jobs(AppState& state, std::string_view canvas_id)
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
