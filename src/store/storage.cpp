#include "store/storage.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <iostream>
#include <memory>
#include <optional>
#include <thread>

#include <linux/close_range.h>
#include <unistd.h>

#include "base/error.h"
#include "base/text.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/folder_lock.h"
#include "store/last_start.h"
#include "store/leftovers.h"
#include "store/user_folders.h"

namespace {

namespace fs = std::filesystem;

/// Application folders of earlier versions, beside today's.
constexpr const char* earlier_app_dirs[] = {"lumetra-profile", "澜德AI画布", "orvantis-canvas-desktop"};

Json read_settings(const fs::path& path)
{
    if (!identify_file(path)) return Json::object();
    Json settings;
    try {
        settings = read_json_guarded(path);
    } catch (const InternalError& error) {
        throw InternalError("保存位置设置无法读取，原文件已保留", error);
    }
    if (!settings.is_object()) throw InternalError("保存位置设置格式无效，原文件已保留");
    return settings;
}

/// The absolute path under `key`, else an empty one.
fs::path get_absolute_path(const Json& settings, std::string_view key)
{
    const fs::path path = get_json_str(settings, key);
    return path.is_absolute() ? path : fs::path();
}

bool is_folder(const fs::path& path)
{
    std::error_code ignored;
    return fs::is_directory(path, ignored);
}

/// Data that an earlier version has left elsewhere is copied in while the default folder is missing.
void find_legacy_data(const fs::path& app_dir, const fs::path& default_data, const CopyProgress& progress)
{
    for (const char* name : earlier_app_dirs) {
        const fs::path candidate = app_dir.parent_path() / name / "data";
        if (is_same_path_ignoring_case(candidate, default_data) || !is_folder(candidate)) continue;
        copy_in_legacy_data(candidate, default_data, progress);
        return;
    }
}

/// The way from a folder to what lies in it; nothing for what lies elsewhere.
std::optional<fs::path> find_way(const fs::path& from, const fs::path& to)
{
    const fs::path way = to.lexically_relative(from);
    return way.empty() || *way.begin() == ".." ? std::nullopt : std::optional(way);
}

/// The home folders of a user who was renamed, or whose files were restored: old and new place of the profile
/// end alike, and differ in what stands before that. Empty when they end differently.
struct Homes {
    fs::path old_one, new_one;
};
Homes find_homes(fs::path old_profile, fs::path new_profile)
{
    const fs::path moved = old_profile;
    while (old_profile.has_relative_path() && old_profile.filename() == new_profile.filename()) {
        old_profile = old_profile.parent_path();
        new_profile = new_profile.parent_path();
    }
    return old_profile == moved ? Homes() : Homes{old_profile, new_profile};
}

/// Folders that lay in the application folder have moved with it. Those elsewhere in the home folder have
/// moved with that.
void follow_moved_profile(Json& settings, LastStart& last, const fs::path& app_dir)
{
    const Homes homes = find_homes(last.base, app_dir);
    const auto follow = [&](const fs::path& folder) {
        if (const auto way = find_way(last.base, folder)) return app_dir / *way;
        const auto way = homes.old_one.empty() ? std::nullopt : find_way(homes.old_one, folder);
        return way && !is_folder(folder) && is_folder(homes.new_one / *way) ? homes.new_one / *way : folder;
    };
    for (const char* key : {"dataRoot", "exportRoot"}) {
        const fs::path folder = get_absolute_path(settings, key);
        if (!folder.empty()) settings[key] = path_to_json_string(follow(folder));
    }
    last.data_root = follow(last.data_root);
}

/// Whether the data of the last start is that of this profile. A copy has no claim to what the profile that
/// it was made from keeps elsewhere.
bool owns_last_data(const LastStart& last, const fs::path& app_dir)
{
    std::error_code failure; // another user's profile can't be looked into
    const bool is_copy = last.base != app_dir && (fs::exists(last_start_path(last.base), failure) || failure);
    return (!is_copy || find_way(app_dir, last.data_root)) && is_data_folder(last.data_root);
}

/// A data folder whose disk is missing is not begun anew.
void check_last_data_root(const LastStart& last, const fs::path& app_dir)
{
    if (!identify_file(last.data_root)) {
        throw InternalError("画布数据目录不存在：" + last.data_root.string()
            + "。请接回它所在的磁盘；如需重新开始，请在原处新建一个同名的空文件夹");
    }
    if (last.was_disk_root && !is_disk_root(last.data_root)) {
        throw InternalError("画布数据目录所在的磁盘没有挂载：" + last.data_root.string()
            + "。请接回该磁盘；如需使用该目录现在的内容，请删除 " + last_start_path(app_dir).string());
    }
}

/// A synchronising program brings the canvases before the file that says whose they are. Beginning a new one
/// would hide them, on the other computers, too.
void check_data_is_whole(const fs::path& data_root)
{
    for (const std::string_view name : {data_names::app_data, data_names::last_good_app_data}) {
        if (identify_file(data_root / name)) return;
    }
    const DataFolder canvases(data_root / data_names::canvases);
    if (std::ranges::none_of(canvases.names(), is_record_name)) return;
    throw InternalError(data_root.string()
        + " 中缺少 app-data.json，可能还在同步，请稍后再启动。如确已丢失，请新建内容为 {} 的 app-data.json");
}

/// Copies the data where the user wants it, or goes over to a folder that has data already. When that fails,
/// the data stays where it is, and the program starts there.
void move_data(
    Json& settings, const fs::path& settings_path, const CopyProgress& progress, const TellUser& tell)
{
    const fs::path current = get_json_str(settings, "dataRoot");
    const fs::path target = get_json_str(settings, "pendingDataRoot");
    const bool uses_target = get_json_flag(settings, "usesPendingData");
    settings["pendingDataRoot"] = nullptr;
    settings.erase("usesPendingData");
    Json moved = settings;
    moved["dataRoot"] = path_to_json_string(target);
    try {
        const FolderLock lock(uses_target ? target : current);
        if (!uses_target)
            apply_pending_data_root(
                current, target, progress, [&] { write_json_file(settings_path, moved); });
        else if (!is_data_folder(target))
            throw InternalError("找不到 " + (target / data_names::app_data).string());
        settings = std::move(moved);
    } catch (const InternalError& error) {
        const char* const what
            = uses_target ? "无法改用所选目录的画布，继续使用 " : "无法移动画布数据，继续使用 ";
        tell(what + current.string() + "：" + error.full_text());
    }
}

/// What they say is known without the file as well, and on a full disk the program must still start.
void save_settings(const fs::path& settings_path, const Json& settings)
{
    try {
        write_json_file(settings_path, settings);
    } catch (const InternalError& error) {
        std::cerr << "无法保存位置设置：" + describe_for_log(error) + "\n";
    }
}

/// Beside the data, but among the user's pictures when that is the user's own application folder: file
/// dialogs hide what lies below ~/.local.
fs::path default_export_root(const fs::path& app_dir)
{
    return app_dir == resolve_app_dir({}) ? user_pictures_folder() / "澄岚云笺" : app_dir / "exports";
}

/// Creates the folder, and removes from it what exports have left behind that were cut off. It may lie on a
/// disk that is not there now, or on a network share that does not answer. The program starts without it.
void prepare_export_folder(const fs::path& folder)
{
    const auto is_there = std::make_shared<std::promise<void>>();
    // File systems keep time less exactly than the clock.
    const auto start = fs::file_time_type::clock::now() - std::chrono::seconds(1);
    std::thread([folder, is_there, start] {
        // A thread that hangs outlives the program on some shares, and its folders would stay locked as long.
        ::close_range(0, ~0U, CLOSE_RANGE_UNSHARE);
        std::error_code ignored;
        fs::create_directories(folder, ignored);
        is_there->set_value();
        remove_leftovers_in(folder, start);
    }).detach();
    is_there->get_future().wait_for(std::chrono::seconds(2));
}

}

fs::path resolve_app_dir(std::optional<std::string_view> profile)
{
    if (profile && profile->empty()) throw InternalError("cannot make an empty path absolute");
    const fs::path chosen = profile ? fs::absolute(*profile) : user_data_folder() / "Marvellum";
    // A home folder may lie behind a link; below the application folder none is followed.
    std::error_code failure;
    const fs::path path = fs::weakly_canonical(chosen.lexically_normal(), failure);
    if (failure) throw InternalError(failure);
    return path.has_filename() ? path : path.parent_path();
}

fs::path resolve_data_root(const Json& settings)
{
    std::error_code failure;
    const fs::path folder = fs::weakly_canonical(get_json_str(settings, "dataRoot"), failure);
    if (failure) throw InternalError(failure);
    return folder;
}

bool is_same_path_ignoring_case(const fs::path& left, const fs::path& right)
{
    const auto comparable = [](const fs::path& path) {
        return unicode_lower(replace_all(make_valid_utf8(path.native()), "/", "\\"));
    };
    return comparable(left) == comparable(right);
}

void tell_standard_error(const std::string& text)
{
    std::cerr << text + "\n";
}

Json prepare_storage(const fs::path& app_dir, const CopyProgress& progress, const TellUser& tell)
{
    create_private_folder(app_dir);
    const fs::path settings_path = app_dir / "storage.json";
    const Json stored = read_settings(settings_path);
    Json settings = stored;
    LastStart last = read_last_start(app_dir);
    if (!last.base.empty() && last.base != app_dir) follow_moved_profile(settings, last, app_dir);

    // Where the settings were lost, the default folder may hold what lay there before the data was moved. Who
    // has removed them as the disk with the data is broken begins anew.
    if (get_absolute_path(settings, "dataRoot").empty() && last.data_root.is_absolute()
        && owns_last_data(last, app_dir))
        settings["dataRoot"] = path_to_json_string(last.data_root);

    const fs::path stored_root = get_absolute_path(settings, "dataRoot");
    const fs::path default_data = app_dir / "data";
    const bool is_default = stored_root.empty() || is_same_path_ignoring_case(stored_root, default_data);
    if (is_default) settings["dataRoot"] = path_to_json_string(default_data);
    const fs::path data_root = get_json_str(settings, "dataRoot");
    if (data_root == last.data_root) check_last_data_root(last, app_dir);
    check_data_is_whole(resolve_data_root(settings));
    if (is_default && !identify_file(default_data)) find_legacy_data(app_dir, default_data, progress);

    if (get_absolute_path(settings, "exportRoot").empty()) {
        settings["exportRoot"] = path_to_json_string(default_export_root(app_dir));
    }

    Json& ask = settings["askExportLocation"];
    if (!ask.is_boolean()) ask = true;

    create_private_folder(data_root);
    if (get_json_member(settings, "pendingDataRoot").is_string())
        move_data(settings, settings_path, progress, tell);
    else
        settings["pendingDataRoot"] = nullptr;

    prepare_export_folder(get_json_str(settings, "exportRoot"));
    if (!json_equal(settings, stored)) save_settings(settings_path, settings);
    end_data_move(get_json_str(settings, "dataRoot"));
    return settings;
}

std::string path_to_json_string(const fs::path& path)
{
    if (make_valid_utf8(path.native()) != path.native()) {
        throw InternalError("path contains invalid UTF-8 characters");
    }
    return path.native();
}
