#include "records/reclaim_canvas.h"

#include <algorithm>
#include <map>

#include "base/error.h"
#include "records/canvases.h"
#include "records/journals.h"
#include "records/make_room.h"
#include "records/media_types.h"
#include "records/record_lock.h"
#include "records/unfinished_work.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// Older versions left the works of a deleted canvas where they were, and called that complete.
constexpr const char* works_removed = "worksRemoved";

void remove_assets(AppState& state, ReclaimPass& pass, std::string_view canvas_id)
{
    const std::string folder = data_names::of_canvas(canvas_id, "assets");
    Json media = Json::array();
    for (const std::string& name : DataFolder(data_path(state, folder)).names()) {
        const std::string extension = canvas_file_extension(name);
        if (extension != "json" && !find_media_type_of_extension(extension)) continue;
        const std::string file = folder + "/" + name;
        std::error_code failure;
        const auto status = std::filesystem::symlink_status(data_path(state, file), failure);
        if (failure) throw InternalError(failure);
        if (!std::filesystem::is_regular_file(status)) {
            throw bad_request_error("画布资产目录包含异常文件，已停止清理");
        }
        if (extension == "json")
            remove_data_file(state, file);
        else
            media.push_back(file);
    }
    reclaim_asset_files(state, pass, media);
}

void remove_remakeable_files(const AppState& state, std::string_view canvas_id)
{
    for (const char* folder : remakeable_canvas_folders) {
        std::error_code failure;
        std::filesystem::remove_all(data_path(state, data_names::of_canvas(canvas_id, folder)), failure);
        if (failure) throw InternalError(failure);
    }
}

/// Files of works whose records are gone or about to go. Empty when there is no list.
Json read_cleanup_list(const std::filesystem::path& path)
{
    Json list = read_json_if_there(path).value_or(Json::array());
    if (!list.is_array() || !std::ranges::all_of(list, &Json::is_string)) {
        throw bad_request_error("画布资产回收记录无效，已保留等待核对");
    }
    return list;
}

/// Results as the providers gave them, and pictures that were sent. The journals stay: they know that the
/// work was deleted.
void add_journal_files(const AppState& state, const WorkIds& ids, Json& paths)
{
    // Few journals still have files beside them, so only those are asked which work they belong to.
    std::map<std::string, bool> is_theirs;
    for (const std::string& name : DataFolder(data_path(state, data_names::journals)).names()) {
        if (!name.ends_with(".bin")) continue;
        const auto [journal, is_new] = is_theirs.try_emplace(name.substr(0, name.find('.')));
        if (is_new) {
            const auto facts
                = find_journal_facts(state, data_path(state, data_names::journal(journal->first)));
            journal->second = facts && ids.contains(facts->generation_id);
        }
        if (journal->second) paths.push_back((std::filesystem::path(data_names::journals) / name).native());
    }
}

/// Takes the works that go with the canvas out of the history. Returns the list of their files, which is on
/// disk before their records go: nothing else would know of the files any more.
Json hand_over_works(
    const DataLock& lock, std::string_view user_id, std::string_view canvas_id, const std::string& list_name)
{
    const auto list_path = data_path(lock.state(), list_name);
    Json list = read_cleanup_list(list_path);
    const WorkIds works = find_works_of_canvas_alone(lock, user_id, canvas_id);
    if (works.empty()) return list;
    add_work_file_paths(lock, works, list);
    write_json_file(list_path, list);
    remove_works(lock, works);
    return list;
}

void set_flags(const DataLock& lock, std::string_view canvas_id, const Json& flags)
{
    const StoredDocument stored = read_canvas_file(lock.state(), canvas_id);
    Json canvas = *stored;
    canvas.update(flags);
    if (!json_equal(canvas, *stored)) write_canvas(lock, std::move(canvas));
}

bool may_be_reclaimed(const DataLock& lock, std::string_view user_id, std::string_view canvas_id)
{
    const StoredDocument canvas
        = load_owned_canvas(lock.state(), canvas_id, user_id, DeletedCanvases::included);
    return get_json_flag(*canvas, "historyDeleted") && !has_unfinished_work(lock.state(), canvas_id);
}

}

WorkIds find_works_of_canvas_alone(const DataLock& lock, std::string_view user_id, std::string_view canvas_id)
{
    const AppState& state = lock.state();
    auto others = list_user_canvases(state, user_id, DeletedCanvases::included);
    const auto own = std::ranges::stable_partition(
        others, [&](const auto& canvas) { return get_json_str(canvas->fields, "id") != canvas_id; });
    WorkIds ids = collect_canvas_work_ids(state, {own.begin(), own.end()});
    others.erase(own.begin(), own.end());
    std::erase_if(others, [](const auto& canvas) { return get_json_flag(canvas->fields, "historyDeleted"); });
    const WorkIds used = collect_canvas_work_ids(state, others);
    const SharedWorks works = load_works(lock);
    std::erase_if(ids, [&](const std::string& id) {
        const Work* const work = works->find(id, user_id);
        return !work || work->is_favorite || used.contains(id);
    });
    return ids;
}

bool is_reclaim_due(const Json& canvas)
{
    return get_json_flag(canvas, "historyDeleted") && !get_json_flag(canvas, works_removed);
}

void reclaim_deleted_canvas_storage(
    AppState& state, ReclaimPass& pass, std::string_view user_id, std::string_view canvas_id)
{
    // One call at a time, as each removes the list of files that it has gone through.
    const RecordLock working(state, std::string(canvas_id));
    read_all_journals(state);
    if (!may_be_reclaimed(DataLock(state), user_id, canvas_id)) return;
    remove_assets(state, pass, canvas_id);
    remove_remakeable_files(state, canvas_id);
    set_flags(DataLock(state), canvas_id, {{"assetCleanupPending", false}});

    const std::string list = data_names::of_canvas(canvas_id, "storage-cleanup.json");
    const Json files = hand_over_works(DataLock(state), user_id, canvas_id, list);
    reclaim_asset_files(state, pass, files);
    remove_data_file(state, list);
    set_flags(DataLock(state), canvas_id, {{"storageCleanupComplete", true}, {works_removed, true}});
}

void add_work_file_paths(const DataLock& lock, const WorkIds& ids, Json& paths)
{
    add_journal_files(lock.state(), ids, paths);
    const SharedWorks works = load_works(lock);
    std::vector<const WorkFile*> files;
    for (const std::string& id : ids) std::ranges::copy(works->files_of(id), std::back_inserter(files));
    std::ranges::sort(files); // as they lie in the list
    for (const WorkFile* file : files) {
        if (!file->path.data()) continue;
        const Json path = file->path;
        if (!is_json_value_in_list(path, paths)) paths.push_back(path);
    }
}

void remove_works(const DataLock& lock, const WorkIds& ids)
{
    const auto remove = [&](Works& works) { works.remove(ids); };
    const SharedJson stored = load_app_data(lock);
    const auto belongs_to_them = [&](const Json& row) {
        const Json& id = get_json_member(row, "generationId");
        return id.is_string() && ids.contains(id.get_ref<const std::string&>());
    };
    Json document;
    for (const char* list : {"resourceThemeMemberships", "publicGenerationLikes"}) {
        if (std::ranges::none_of(get_json_array(*stored, list), belongs_to_them)) continue;
        if (document.is_null()) document = *stored;
        std::erase_if(document[list].get_ref<Json::array_t&>(), belongs_to_them);
    }
    if (document.is_null())
        change_works(lock, remove);
    else
        save_app_data(lock, std::move(document), remove);
}
