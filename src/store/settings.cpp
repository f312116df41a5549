#include "store/settings.h"

#include "base/error.h"
#include "base/text.h"
#include "store/files.h"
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

/// Beside the data, but among the user's pictures when that is the user's own application folder: file
/// dialogs hide what lies below ~/.local.
fs::path default_export_root(const fs::path& app_dir)
{
    return app_dir == resolve_app_dir({}) ? user_pictures_folder() / "澄岚云笺" : app_dir / "exports";
}

}

fs::path resolve_app_dir(std::optional<std::string_view> profile)
{
    if (!profile) return user_data_folder() / "Marvellum";
    if (profile->empty()) throw InternalError("cannot make an empty path absolute");
    fs::path path = fs::absolute(*profile).lexically_normal();
    return path.has_filename() ? path : path.parent_path();
}

bool is_same_path_ignoring_case(const fs::path& left, const fs::path& right)
{
    const auto comparable = [](const fs::path& path) {
        return unicode_lower(replace_all(make_valid_utf8(path.native()), "/", "\\"));
    };
    return comparable(left) == comparable(right);
}

Json prepare_storage(const fs::path& app_dir, const CopyProgress& progress)
{
    create_folders(app_dir);
    const fs::path settings_path = app_dir / "storage.json";
    Json settings = read_settings(settings_path);

    const fs::path stored_root = get_absolute_path(settings, "dataRoot");
    const fs::path default_data = app_dir / "data";
    if (stored_root.empty() || is_same_path_ignoring_case(stored_root, default_data)) {
        if (!identify_file(default_data)) find_legacy_data(app_dir, default_data, progress);
        settings["dataRoot"] = path_to_json_string(default_data);
    }

    if (get_absolute_path(settings, "exportRoot").empty()) {
        settings["exportRoot"] = path_to_json_string(default_export_root(app_dir));
    }

    Json& ask = settings["askExportLocation"];
    if (!ask.is_boolean()) ask = true;

    Json& pending = settings["pendingDataRoot"];
    if (pending.is_string()) {
        const fs::path target = pending.get<std::string>();
        apply_pending_data_root(get_json_str(settings, "dataRoot"), target, progress);
        settings["dataRoot"] = path_to_json_string(target);
    }
    pending = nullptr;

    create_folders(get_json_str(settings, "dataRoot"));
    create_folders(get_json_str(settings, "exportRoot"));
    write_json_file(settings_path, settings);
    return settings;
}

std::string path_to_json_string(const fs::path& path)
{
    if (make_valid_utf8(path.native()) != path.native()) {
        throw InternalError("path contains invalid UTF-8 characters");
    }
    return path.native();
}
