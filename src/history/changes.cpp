/*
 * Changes, deletes and restores entries of the history, where an id may name a canvas or a work.
 * `change_entry` tells them apart by whether a canvas file of that id exists. A canvas only has
 * its flags patched here and can be restored, while a work loses its rows at once and its files
 * afterwards. For a work the order is fixed: the record of its files, the removal of its rows,
 * then the files, so that after an interruption something still names them.
 */
#include "base/error.h"
#include "base/ids.h"
#include "history/cleanup.h"
#include "history/handlers.h"
#include "history/view.h"
#include "records/canvas_flags.h"
#include "records/canvas_works.h"
#include "records/make_room.h"
#include "records/reclaim_canvas.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

// Other keys of a patch are ignored for a work. `historyDeleted` gets this far only when it is not
// set, since a set one leads to the deletion instead.
constexpr const char* changeable_keys[] = {"isFavorite", "historyDeleted", "publicTitle", "publicProjectName",
    "publicProjectType", "publicDrawingType"};

// The id comes from the request, so its form is checked before it becomes part of a path.
bool is_canvas(const AppState& state, std::string_view id)
{
    return is_uuid_text(id) && identify_file(data_path(state, data_names::canvas(id))).has_value();
}

// The stored text goes into the answer unparsed, so it has to be one complete JSON value.
http::Response change_canvas(AppState& state, std::string_view id, const Json& patch,
    DeletedCanvases deleted = DeletedCanvases::hidden)
{
    const StoredDocument canvas = patch_canvas_flags(state, id, patch, deleted);
    return http::bytes(200, "application/json", R"({"canvas":)" + *canvas.text + R"(,"ok":true})");
}

/// Returns the name of the record of what is left to remove, and `record` itself.
std::string remove_from_history(AppState& state, const std::string& id, const std::string& user, Json& record)
{
    const DataLock lock(state);
    if (collect_canvas_work_ids(state, list_user_canvases(state, user)).contains(id)) {
        throw ApiError(409, "作品仍被画布引用，请从画布中删除");
    }
    if (!load_works(lock)->find_live(id, user)) throw make_not_found_error("作品不存在");

    make_room_for_deletion(state);
    // On disk before the rows go: nothing else would know of the files any more.
    record = {{"ownerId", user}, {"requestedBy", user}, {"generationId", id}, {"paths", Json::array()}};
    // The paths are collected while the rows of the work are still there.
    add_work_file_paths(lock, {id}, record["paths"]);
    std::string record_name = write_cleanup_record(lock, record);
    remove_works(lock, {id});
    return record_name;
}

// The deletion counts as done once the rows are gone. If removing the files fails, that is only
// reported: the record stays, and a later background pass takes it up again.
http::Response delete_work(AppState& state, const std::string& id)
{
    Json record;
    const std::string record_name = remove_from_history(state, id, ensure_local_user(state), record);
    try {
        ReclaimPass pass;
        reclaim_history_assets(state, pass, record_name, record);
    } catch (const std::exception& error) {
        report_pending_reclaim("历史记录已删除，资产回收待重试: ", error);
    }
    return http::json(200, {{"ok", true}});
}

Json load_live_work(const DataLock& lock, std::string_view id, std::string_view user)
{
    const SharedWorks works = load_works(lock);
    const Work* const work = works->find_live(id, user);
    if (!work) throw make_not_found_error("作品不存在");
    return work->record();
}

// Reads, changes and stores the work under one lock, so that changes made by another holder of the
// lock in between are not overwritten.
http::Response update_work(AppState& state, std::string_view id, const Json& patch)
{
    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    Json work = load_live_work(lock, id, user);
    for (const char* key : changeable_keys) {
        if (patch.is_object() && patch.contains(key)) work[key] = patch[key];
    }
    change_works(lock, [&](Works& works) { works.put(work); });
    // Built from works loaded anew, after the change has been stored.
    const Json view = build_history_entry_view(std::move(work), *load_works(lock), *load_app_data(lock));
    return http::json(200, {{"ok", true}, {"generation", view}});
}

// For a work, a set `historyDeleted` outweighs the rest of the patch: with `isFavorite` beside it,
// the work is deleted and the favourite is not stored. A canvas gets the whole patch.
http::Response change_entry(AppState& state, const std::string& id, const Json& patch)
{
    if (is_canvas(state, id)) return change_canvas(state, id, patch);
    return get_json_flag(patch, "historyDeleted") ? delete_work(state, id) : update_work(state, id, patch);
}

}

http::Response update_history_entry(AppState& state, const http::Request& request)
{
    return change_entry(state, request.path("id"), request.json());
}

http::Response delete_history_entry(AppState& state, const http::Request& request)
{
    return change_entry(state, request.path("id"), {{"historyDeleted", true}});
}

http::Response restore_history_entry(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    if (!is_canvas(state, id)) throw make_not_found_error("作品已删除");
    // Deleted canvases have to be included, as the default would hide the very one to restore.
    return change_canvas(state, id, {{"historyDeleted", false}}, DeletedCanvases::included);
}
