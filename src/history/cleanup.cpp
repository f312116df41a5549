/*
 * Removes the files that deletions have left behind, for one work on request or for everything due
 * in a background pass. A record names the files of a deleted work and goes last, so a removal
 * that fails or is cut short can be repeated. The background pass takes deleted canvases first,
 * then the records, with one `ReclaimPass` for both. A failing removal is reported and does not
 * hold up the others. The time shared through the application state keeps the starts of passes
 * apart.
 */
#include "history/cleanup.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>

#include "base/error.h"
#include "base/ids.h"
#include "records/canvases.h"
#include "records/reclaim_canvas.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

using Clock = std::chrono::steady_clock;

std::string record_name(std::string_view file_name)
{
    return std::string(data_names::history_cleanup).append("/").append(file_name);
}

/// When the last pass began or ended.
struct CleanupSchedule {
    std::mutex mutex;
    // Empty until the first pass, which therefore starts without waiting. Requests and the
    // background pass both use it, so it is touched only under the mutex.
    std::optional<Clock::time_point> last;
};

void reclaim_deleted_canvases(
    AppState& state, ReclaimPass& pass, const std::string& user_id, const std::stop_token& stop)
{
    std::vector<std::shared_ptr<const CanvasSummary>> canvases;
    UnreadableFiles ignored; // they keep works from being removed, but no other files
    // If the listing fails, `canvases` stays empty and the loop does nothing; the deleted works
    // still get their turn.
    try {
        canvases = list_user_canvases(state, user_id, DeletedCanvases::included, &ignored);
    } catch (const std::exception& error) {
        report_pending_reclaim("画布资产回收扫描失败: ", error);
    }
    for (const auto& canvas : canvases) {
        // Asked between two canvases, so a removal under way is brought to its end.
        if (stop.stop_requested()) return;
        if (!is_reclaim_due(canvas->fields)) continue;
        try {
            reclaim_deleted_canvas_storage(state, pass, user_id, get_json_str(canvas->fields, "id"));
        } catch (const std::exception& error) {
            report_pending_reclaim("画布资产回收待重试: ", error);
        }
    }
}

void reclaim_deleted_works(
    AppState& state, ReclaimPass& pass, const std::string& user_id, const std::stop_token& stop)
{
    try {
        const DataFolder records(data_path(state, data_names::history_cleanup));
        for (const std::string& name : records.names()) {
            if (stop.stop_requested()) return;
            if (!is_record_name(name)) continue;
            const Json record = records.read_json(name);
            if (get_json_str(record, "ownerId") != user_id && get_json_str(record, "requestedBy") != user_id)
                continue;
            // Caught for each record, so that one whose files cannot be removed does not keep the
            // following ones waiting.
            try {
                reclaim_history_assets(state, pass, record_name(name), record);
            } catch (const std::exception& error) {
                report_pending_reclaim("历史资产回收待重试: ", error);
            }
        }
    } catch (const std::exception& error) {
        report_pending_reclaim("历史资产回收扫描失败: ", error);
    }
}

void run_storage_cleanup(AppState& state, const std::stop_token& stop)
{
    const auto user_id = find_local_user_id(*load_app_data(state));
    if (!user_id) return;
    ReclaimPass pass;
    reclaim_deleted_canvases(state, pass, *user_id, stop);
    reclaim_deleted_works(state, pass, *user_id, stop);

    auto& schedule = state.shared<CleanupSchedule>();
    const std::lock_guard guard(schedule.mutex);
    // Set once more at the end, so the minute counts from there: a pass that took 40 seconds keeps
    // the next one away until 100 seconds after its start.
    schedule.last = Clock::now();
}

}

std::string write_cleanup_record(const DataLock& lock, const Json& record)
{
    // A new name for each deletion, so no record replaces another.
    std::string name = record_name(new_uuid() + ".json");
    write_json_file(data_path(lock.state(), name), record);
    return name;
}

void reclaim_history_assets(
    AppState& state, ReclaimPass& pass, std::string_view record_name, const Json& record)
{
    const Json& id = get_json_member(record, "generationId");
    const Json& paths = get_json_member(record, "paths");
    // The whole record is checked before the first file goes; a single path that is no text leaves
    // all files alone. An empty list is valid, and then only the record is removed.
    if (!id.is_string() || !paths.is_array() || !std::ranges::all_of(paths, &Json::is_string)) {
        throw bad_request_error("历史资产回收记录无效，已保留等待核对");
    }
    // Written before the rows are removed, a record can exist while its work does. The files are
    // then still in use, and both they and the record stay.
    if (load_works(state)->find(id.get_ref<const std::string&>(), get_json_str(record, "ownerId"))) return;
    reclaim_asset_files(state, pass, paths);
    // Reached only if no removal above has thrown; otherwise the record must remain, as it alone
    // still names the files.
    remove_data_file(state, record_name);
}

void schedule_storage_cleanup(AppState& state)
{
    auto& schedule = state.shared<CleanupSchedule>();
    {
        const std::lock_guard guard(schedule.mutex);
        const auto now = Clock::now();
        if (schedule.last && now - *schedule.last < std::chrono::minutes(1)) return;
        // Noted before the pass starts and under the same lock as the check, so of two
        // simultaneous calls only one starts a pass.
        schedule.last = now;
    }
    state.background.start([&state](const std::stop_token& stop) { run_storage_cleanup(state, stop); });
}
