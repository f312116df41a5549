#include "records/unfinished_work.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iostream>
#include <mutex>
#include <optional>

#include "base/error.h"
#include "base/time.h"
#include "records/jobs.h"
#include "records/journals.h"
#include "records/running.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

namespace fs = std::filesystem;

bool is_older_than_a_day(std::string_view time)
{
    const auto ordered = parse_rfc3339(time);
    return ordered && std::chrono::system_clock::now() - *ordered > std::chrono::hours(24);
}

/// Of a damaged journal nothing can be expected. One that the disk does not give now fails.
bool may_still_deliver(const AppState& state, const JournalFacts& journal)
{
    if (journal.is_unwritten) return true;
    if (!journal.problem.empty()) {
        try {
            read_json_guarded(journal.path);
        } catch (const InternalError& error) {
            if (error.code()) throw;
        }
        return false;
    }
    if (is_older_than_a_day(journal.submitted_at)) return false;
    return !journal.interrupted || is_being_ordered(state, journal.path.stem());
}

/// False when the generation that the edit wanted has brought nothing and will not.
bool may_still_get_picture(const AppState& state, const Json& edit)
{
    const auto journal
        = find_request_journal_facts(state, get_json_str(edit, "ownerId"), get_json_str(edit, "requestId"));
    if (!journal || !journal->identified) return true;
    const bool ended_without_result = journal->state == "finalized" && !journal->has_outputs;
    return !ended_without_result && may_still_deliver(state, *journal);
}

/// Whether a record counts that does not say that its work has ended.
bool is_awaited(const AppState& state, const fs::path& file, const Json& record)
{
    const fs::path folder = file.parent_path();
    if (folder.filename() == "dataflow-jobs") {
        const std::string canvas_id = folder.parent_path().filename();
        return is_being_ordered(state, canvas_job_key(canvas_id, file.stem().native()));
    }
    const std::string& ordered_at = get_json_str(record, "submissionStartedAt");
    if (is_older_than_a_day(ordered_at.empty() ? get_json_str(record, "createdAt") : ordered_at))
        return false;
    return folder.filename() != "jobs" || may_still_get_picture(state, record);
}

/// The damaged records that were named on standard error: work is counted again and again.
struct NamedRecords {
    std::mutex mutex;
    std::unordered_set<std::string> files;
};

/// Nothing for a damaged record, since nobody can go on with its work.
std::optional<Json> read_sound_record(const AppState& state, const DataFolder& records, const fs::path& file)
{
    try {
        return records.read_json(file.filename().native());
    } catch (const InternalError& error) {
        if (error.code()) throw; // not read at all
        auto& named = state.shared<NamedRecords>();
        const std::lock_guard lock(named.mutex);
        if (named.files.insert(file.native()).second)
            std::cerr << "任务记录 " + file.string() + " 已损坏：" + describe_for_log(error) + "\n";
        return std::nullopt;
    }
}

/// The records and locks in a canvas's folder that count. `is_pending` reads what a record says itself.
std::uint32_t count_jobs(const AppState& state, const fs::path& canvas, bool (*is_pending)(const Json&))
{
    std::uint32_t count = 0;
    for (const char* kind : {"jobs", "outpaint", "dataflow-jobs"}) {
        const DataFolder records(canvas / kind);
        for (const std::string& name : records.names()) {
            const fs::path file = canvas / kind / name;
            if (file.extension() == ".lock") ++count;
            if (!is_job_record_name(name)) continue;
            if (count_unwritten(state, file) > 0) {
                ++count;
                continue;
            }
            const auto record = read_sound_record(state, records, file);
            if (record && is_pending(*record) && is_awaited(state, file, *record)) ++count;
        }
    }
    return count;
}

/// The canvas folders; the canvas documents lie beside them.
std::vector<fs::path> list_canvas_folders(const fs::path& root)
{
    std::vector<fs::path> folders;
    std::error_code error;
    for (fs::directory_iterator entry(root, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        const fs::file_type type = entry->symlink_status(unreadable).type();
        if (type == fs::file_type::none) throw InternalError(unreadable);
        if (type == fs::file_type::directory) folders.push_back(entry->path());
    }
    if (error && error != std::errc::no_such_file_or_directory) throw InternalError(error);
    return folders;
}

bool has_unfinished_generation(const AppState& state, std::string_view canvas_id)
{
    for (const JournalFacts& journal : list_journal_facts(state, data_names::journals)) {
        const std::string key = journal.path.stem();
        const bool named
            = key.size() == 64 && key.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
        if (!named) continue;
        const bool is_theirs = journal.canvas_id == canvas_id && journal.state != "finalized";
        if ((is_theirs || !journal.problem.empty()) && may_still_deliver(state, journal)) return true;
    }
    return false;
}

}

std::uint32_t count_unfinished_work(const DataLock& lock)
{
    const AppState& state = lock.state();
    std::uint32_t count = 0;
    for (const fs::path& canvas : list_canvas_folders(data_path(state, data_names::canvases))) {
        count += count_jobs(state, canvas, is_job_record_pending);
    }
    for (const std::string_view folder : {data_names::journals, data_names::older_video_journals}) {
        for (const JournalFacts& journal : list_journal_facts(state, folder)) {
            if ((journal.is_unfinished || !journal.problem.empty()) && may_still_deliver(state, journal))
                ++count;
        }
    }
    return count;
}

bool has_unfinished_work(const AppState& state, std::string_view canvas_id)
{
    const fs::path canvases = data_path(state, data_names::canvases);
    if (count_jobs(state, canvases / canvas_id, does_job_record_hold_canvas) > 0) return true;
    const std::string prefix = std::string(canvas_id) + "-";
    const DataFolder files(canvases);
    const bool locked = std::ranges::any_of(files.names(),
        [&](const std::string& name) { return name.starts_with(prefix) && name.ends_with(".lock"); });
    return locked || has_unfinished_generation(state, canvas_id);
}

std::unordered_set<std::string> list_sound_generations(const AppState& state)
{
    std::unordered_set<std::string> ids;
    for (const JournalFacts& journal : list_journal_facts(state, data_names::journals)) {
        if (may_still_deliver(state, journal)) ids.insert(journal.generation_id);
    }
    return ids;
}

std::vector<JournalFacts> list_awaited_generations(const AppState& state)
{
    std::vector<JournalFacts> journals = list_journal_facts(state, data_names::journals);
    std::erase_if(journals, [&](const JournalFacts& journal) {
        const bool is_in_doubt
            = journal.interrupted && journal.has_tasks && !is_older_than_a_day(journal.submitted_at);
        return !journal.valid || !journal.is_unfinished || is_being_ordered(state, journal.path.stem())
            || !(is_in_doubt || may_still_deliver(state, journal));
    });
    return journals;
}
