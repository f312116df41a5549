#include "server/activity.h"

#include <filesystem>

#include "base/error.h"
#include "media/tools.h"
#include "records/journals.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

/// The canvas folders; the canvas documents lie beside them.
std::vector<fs::path> list_canvas_folders(const fs::path& root)
{
    std::vector<fs::path> folders;
    std::error_code error;
    for (fs::directory_iterator entry(root, error), end; !error && entry != end; entry.increment(error)) {
        if (entry->symlink_status().type() == fs::file_type::directory) folders.push_back(entry->path());
    }
    if (error && error != std::errc::no_such_file_or_directory) throw InternalError(error);
    return folders;
}

std::uint32_t count_pending_jobs(const fs::path& folder)
{
    std::uint32_t count = 0;
    const DataFolder records(folder);
    for (const std::string& name : records.names()) {
        const fs::path extension = fs::path(name).extension();
        if (extension == ".lock") ++count;
        if (extension == ".json" && is_job_record_pending(records.read_json(name))) ++count;
    }
    return count;
}

std::uint32_t count_pending_journals(const AppState& state, std::string_view folder)
{
    std::uint32_t count = 0;
    for (const JournalFacts& journal : list_journal_facts(state, folder)) {
        if (!journal.problem.empty()) read_json_guarded(journal.path); // fails again, with its own message
        if (journal.pending_job) ++count;
    }
    return count;
}

}

Json scan_activity(AppState& state)
{
    const DataLock lock(state);
    std::uint32_t pending = 0;
    for (const fs::path& canvas : list_canvas_folders(state.data_root / "ai-canvases")) {
        for (const char* kind : {"jobs", "outpaint", "dataflow-jobs"})
            pending += count_pending_jobs(canvas / kind);
    }
    for (const char* folder : {"image-generation-journals", "video-generation-journals"}) {
        pending += count_pending_journals(state, folder);
    }
    if (is_media_tools_download_active(state)) ++pending;
    return {{"activeRequests", state.active_requests.load()}, {"pendingJobs", pending}};
}

http::Response get_activity(AppState& state, const http::Request&)
{
    try {
        return http::json(200, scan_activity(state));
    } catch (const InternalError& error) {
        return http::error(ApiError(503, error.message()));
    }
}
