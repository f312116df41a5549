#include "records/reclaim_canvas.h"

#include <algorithm>
#include <map>

#include "base/error.h"
#include "records/canvases.h"
#include "records/journals.h"
#include "records/make_room.h"
#include "records/media_types.h"
#include "records/unfinished_work.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

void prepare_asset_folder(const AppState& state, const std::string& folder)
{
    for (const std::string& name : DataFolder(data_path(state, folder)).names()) {
        if (find_media_type_of_extension(canvas_file_extension(name)))
            prepare_reclaim(state, folder + "/" + name);
    }
}

void reclaim_asset_folder(const DataLock& lock, ReclaimPass& pass, const std::string& folder)
{
    const AppState& state = lock.state();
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
            reclaim_asset_file(lock, pass, file);
    }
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

/// The works of the user that this canvas uses and no other.
WorkIds find_orphaned_works(
    const AppState& state, const Works& works, std::string_view user_id, const Json& canvas)
{
    const WorkIds used = collect_canvas_work_ids(state, list_user_canvases(state, user_id));
    auto deleted = list_user_canvases(state, user_id, DeletedCanvases::included);
    std::erase_if(deleted,
        [&](const auto& other) { return get_json_str(other->fields, "id") != get_json_str(canvas, "id"); });
    WorkIds orphans = collect_canvas_work_ids(state, deleted);
    std::erase_if(
        orphans, [&](const std::string& id) { return used.contains(id) || !works.find(id, user_id); });
    return orphans;
}

/// The files stand in the list before their records go: nothing else would know of them any more.
void hand_over_to_list(
    const DataLock& lock, const WorkIds& ids, const std::filesystem::path& list_path, Json& list)
{
    add_work_file_paths(lock, ids, list);
    write_json_file(list_path, list);
    remove_works(lock, ids);
}

}

void reclaim_deleted_canvas_storage(
    AppState& state, ReclaimPass& pass, std::string_view user_id, std::string_view canvas_id)
{
    const std::string assets = data_names::of_canvas(canvas_id, "assets");
    prepare_asset_folder(state, assets);
    const DataLock lock(state);
    const StoredDocument stored = load_owned_canvas(state, canvas_id, user_id, DeletedCanvases::included);
    if (!get_json_flag(*stored, "historyDeleted") || has_unfinished_work(state, canvas_id)) return;

    Json canvas = *stored;
    const auto mark = [&](const char* key, bool value) {
        if (json_equal(get_json_member(canvas, key), value)) return;
        canvas[key] = value;
        write_canvas(lock, canvas);
    };
    reclaim_asset_folder(lock, pass, assets);
    remove_remakeable_files(state, canvas_id);
    mark("assetCleanupPending", false);

    const std::string list_name = data_names::of_canvas(canvas_id, "storage-cleanup.json");
    const auto list_path = data_path(state, list_name);
    Json list = read_cleanup_list(list_path);
    const WorkIds orphans = find_orphaned_works(state, *load_works(lock), user_id, canvas);
    if (!orphans.empty()) hand_over_to_list(lock, orphans, list_path, list);
    for (const Json& path : list) reclaim_asset_file(lock, pass, path.get_ref<const std::string&>());
    remove_data_file(state, list_name);
    mark("storageCleanupComplete", true);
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
