#include "store/storage.h"

#include <iostream>

#include "base/error.h"
#include "base/text.h"
#include "store/files.h"
#include "store/folder_lock.h"
#include "store/last_start.h"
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

/// Folders that lay in the application folder have moved with it.
void follow_moved_profile(Json& settings, LastStart& last, const fs::path& app_dir)
{
    const auto follow = [&](const fs::path& folder) {
        const fs::path relative = folder.lexically_relative(last.base);
        return relative.empty() || *relative.begin() == ".." ? folder : app_dir / relative;
    };
    for (const char* key : {"dataRoot", "exportRoot"}) {
        const fs::path folder = get_absolute_path(settings, key);
        if (!folder.empty()) settings[key] = path_to_json_string(follow(folder));
    }
    last.data_root = follow(last.data_root);
}

/// Moves the data where the user wants it. When that fails, it stays where it is, and the program starts
/// there.
void move_data(
    Json& settings, const fs::path& settings_path, const CopyProgress& progress, const TellUser& tell)
{
    const fs::path current = get_json_str(settings, "dataRoot");
    const fs::path target = get_json_str(settings, "pendingDataRoot");
    settings["pendingDataRoot"] = nullptr;
    Json moved = settings;
    moved["dataRoot"] = path_to_json_string(target);
    try {
        const FolderLock lock(current);
        apply_pending_data_root(current, target, progress, [&] { write_json_file(settings_path, moved); });
        settings = std::move(moved);
    } catch (const InternalError& error) {
        tell("无法移动画布数据，继续使用 " + current.string() + "：" + error.full_text());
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

    const fs::path stored_root = get_absolute_path(settings, "dataRoot");
    const fs::path default_data = app_dir / "data";
    const bool is_default = stored_root.empty() || is_same_path_ignoring_case(stored_root, default_data);
    if (is_default) settings["dataRoot"] = path_to_json_string(default_data);
    const fs::path data_root = get_json_str(settings, "dataRoot");
    if (data_root == last.data_root && !identify_file(data_root)) {
        throw InternalError("画布数据目录不存在：" + data_root.string()
            + "。请接回它所在的磁盘；如需重新开始，请在原处新建一个同名的空文件夹");
    }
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

    // It may lie on a disk that is not there now.
    std::error_code ignored;
    fs::create_directories(get_json_str(settings, "exportRoot"), ignored);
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
