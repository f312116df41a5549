#include "library/place.h"

#include <algorithm>

#include "library/failures.h"
#include "store/app_data.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t longest_manifest = 65'536;

fs::path storage_settings_path(const AppState& state)
{
    return state.app_dir / "storage.json";
}

/// The id lies in the data and moves with them to another computer. Older versions look for it in the
/// settings of the place, where theirs is taken from. The user's own id serves as a new one: a backup of the
/// data from before the first look at a library has the same.
std::string find_publisher_id(AppState& state)
{
    constexpr const char* key = "sharedPublisherId";
    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    const SharedJson stored = load_app_data(lock);
    if (const std::string& known = get_json_str(*stored, key); !known.empty()) return known;
    Json settings = read_storage_settings(state);
    if (get_json_str(settings, key).empty()) {
        settings[key] = user;
        write_storage_settings(lock, settings);
    }
    Json data = *stored;
    data[key] = settings[key];
    save_app_data(lock, std::move(data));
    return settings[key];
}

}

LibraryContext open_shared_library(AppState& state)
{
    const Json settings = read_storage_settings(state);
    const fs::path root = get_json_str(settings, "sharedLibraryRoot");
    if (!is_valid_library_root(root)) throw bad_request_error("请先设置共享资源库目录");

    const auto worker = state.shared<ShareWorkers>().get(root);
    const SharedFolder folder = worker->run([root](const auto& progress) {
        const SharedFolder folder(root, progress);
        check_library_manifest(folder);
        return folder;
    });
    return {root, get_json_str(settings, "authorName"), find_publisher_id(state), worker, folder};
}

bool is_valid_library_root(const fs::path& path)
{
    if (!path.is_absolute() || path.native().find('\0') != std::string::npos) return false;
    const fs::path folders = path.relative_path();
    return std::ranges::find(folders, "..") == folders.end()
        && std::ranges::any_of(folders, [](const fs::path& name) { return !name.empty() && name != "."; });
}

void check_library_manifest(const SharedFolder& folder)
{
    const Json manifest = parse_json(folder.read(library_manifest_name, longest_manifest));
    if (!json_equal(get_json_member(manifest, "version"), 1)) throw damaged_resource();
}

Json read_storage_settings(const AppState& state)
{
    const ApiError unreadable = bad_request_error("无法读取保存位置设置");
    try {
        Json settings = read_json_if_there(storage_settings_path(state)).value_or(Json::object());
        if (!settings.is_object()) throw unreadable;
        return settings;
    } catch (const InternalError&) {
        throw unreadable;
    }
}

void write_storage_settings(const DataLock& lock, const Json& settings)
{
    write_json_file(storage_settings_path(lock.state()), settings);
}
