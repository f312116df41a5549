#include "library/place.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "base/ids.h"
#include "library/failures.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr auto patience = 5s;

/// Asks folders that may lie on a network share. Each question has a thread of its own, which is left behind
/// when it gets no answer in time; as long as it hangs, nobody else is sent after it.
class PatientReader {
public:
    /// Throws what `question` throws, and ApiError when there is no answer.
    Json ask(const fs::path& root, std::function<Json()> question)
    {
        check_not_hanging(root);
        std::packaged_task<Json()> task(std::move(question));
        std::future<Json> answer = task.get_future();
        std::thread(std::move(task)).detach();
        if (answer.wait_for(patience) == std::future_status::ready) return answer.get();

        const std::lock_guard lock(mutex_);
        hanging_.insert_or_assign(root.native(), std::move(answer));
        throw unreachable_library();
    }

private:
    void check_not_hanging(const fs::path& root)
    {
        const std::lock_guard lock(mutex_);
        const auto answer = hanging_.find(root.native());
        if (answer == hanging_.end()) return;
        if (answer->second.wait_for(0s) != std::future_status::ready) throw unreachable_library();
        hanging_.erase(answer);
    }

    std::mutex mutex_;
    std::unordered_map<std::string, std::future<Json>> hanging_;
};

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

    const Json manifest = reach_library([&] {
        return state.shared<PatientReader>().ask(
            root, [path = library_manifest_path(root)] { return read_json_guarded(path); });
    });
    if (!is_library_manifest(manifest)) throw damaged_resource();
    return {root, get_json_str(settings, "authorName"), get_json_str(settings, "sharedPublisherId")};
}

bool is_library_root_answering(const AppState& state, const fs::path& root)
{
    try {
        state.shared<PatientReader>().ask(root, [root] { return Json(identify_file(root).has_value()); });
        return true;
    } catch (const ApiError&) {
        return false;
    } catch (const InternalError&) {
        return true; // a refusal is an answer
    }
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

bool is_library_manifest(const Json& manifest)
{
    return json_equal(get_json_member(manifest, "version"), 1);
}

fs::path library_manifest_path(const fs::path& root)
{
    return root / "library-manifest.json";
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
