#include "library/place.h"

#include <algorithm>

#include "base/ids.h"
#include "library/failures.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t longest_manifest = 65'536;

fs::path storage_settings_path(const AppState& state)
{
    return state.app_dir / "storage.json";
}

}

LibraryContext open_shared_library(const AppState& state)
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
    return {root, get_json_str(settings, "authorName"), get_json_str(settings, "sharedPublisherId"), worker,
        folder};
}

std::string ensure_shared_publisher_id(AppState& state, const LibraryContext& library)
{
    if (!library.publisher_id.empty()) return library.publisher_id;
    const DataLock lock(state);
    Json settings = read_storage_settings(state);
    std::string id = get_json_str(settings, "sharedPublisherId");
    if (!id.empty()) return id; // made by another request meanwhile
    id = new_uuid();
    settings["sharedPublisherId"] = id;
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
