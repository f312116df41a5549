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

constexpr const char* publisher_key = "sharedPublisherId";

/// Who publishes. That lies in the data, and moves with them to another computer; older versions had it only
/// in the settings of the place. Empty before there is a user.
std::string find_publisher(AppState& state, const Json& settings)
{
    const DataLock lock(state);
    const SharedJson stored = load_app_data(lock);
    std::string id = get_json_str(*stored, publisher_key);
    if (!id.empty()) return id;
    id = get_json_str(settings, publisher_key);
    if (id.empty()) id = find_local_user_id(*stored).value_or("");
    if (id.empty()) return id;
    Json changed = *stored;
    changed[publisher_key] = id;
    save_app_data(lock, std::move(changed));
    return id;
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
    return {root, get_json_str(settings, "authorName"), find_publisher(state, settings), worker, folder};
}

std::string ensure_shared_publisher_id(AppState& state)
{
    ensure_local_user(state);
    Json settings = read_storage_settings(state);
    const std::string id = find_publisher(state, settings);
    if (get_json_str(settings, publisher_key) == id) return id;
    const DataLock lock(state);
    settings = read_storage_settings(state);
    settings[publisher_key] = id; // for older versions
    write_storage_settings(lock, settings);
    return id;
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
