#include <algorithm>

#include "base/ids.h"
#include "base/text.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/place.h"
#include "library/texts.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view probe_text = "ok";

http::Response reply(const Json& settings)
{
    return http::json(200,
        {{"sharedLibraryRoot", get_json_str(settings, "sharedLibraryRoot")},
            {"authorName", get_json_str(settings, "authorName")}});
}

/// True when the path is the folder or lies in it.
bool is_within(const fs::path& path, const fs::path& folder)
{
    return std::ranges::mismatch(folder, path).in1 == folder.end();
}

void check_apart_from(const std::vector<fs::path>& own_folders, const fs::path& root)
{
    std::error_code failure;
    const auto resolve = [&](const fs::path& path) {
        fs::path resolved = fs::canonical(path, failure);
        if (failure) throw InternalError(failure);
        return resolved;
    };
    const fs::path library = resolve(root);
    for (const fs::path& folder : own_folders) {
        const fs::path own = resolve(folder);
        if (is_within(library, own) || is_within(own, library)) {
            throw bad_request_error("共享目录不能与本机应用数据目录重叠");
        }
    }
}

/// A manifest that is there stays as it is.
void prepare_manifest(const SharedFolder& library)
{
    try {
        check_library_manifest(library);
    } catch (const InternalError& error) {
        if (!is_not_found_error(error)) throw damaged_resource();
        const Json manifest{
            {"version", 1}, {"name", "共享资源库"}, {"categories", {"素材", "提示词", "画布模板"}}};
        library.write(library_manifest_name, json_value_to_string(manifest));
    }
}

/// Proves that files can be written to the folder and read back.
void probe_library_folder(const SharedFolder& folder)
{
    const std::string probe = ".probe." + new_uuid() + ".tmp"; // a leftover if it stays
    folder.write(probe, probe_text);
    const std::string content = folder.read(probe, probe_text.size());
    folder.remove(probe);
    if (content != probe_text) throw damaged_resource();
}

/// With the folders in which it lies; each takes the rights of the one above.
void create_library_folder(const fs::path& path, const std::shared_ptr<Progress>& progress)
{
    std::error_code ignored;
    if (fs::exists(path, ignored)) return;
    create_library_folder(path.parent_path(), progress);
    SharedFolder(path.parent_path(), progress).create_folder(path.filename().c_str());
}

/// The only place where folders of the library are made.
void prepare_library(
    const fs::path& root, const std::vector<fs::path>& own_folders, const std::shared_ptr<Progress>& progress)
{
    create_library_folder((root / "").parent_path(), progress);
    check_apart_from(own_folders, root);
    const SharedFolder library(root, progress);
    prepare_manifest(library);
    for (const char* name : library_folders) {
        library.create_folder(name);
        probe_library_folder(library.below(name));
    }
}

}

http::Response get_library_config(AppState& state, const http::Request&)
{
    return reply(read_storage_settings(state));
}

http::Response put_library_config(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    if (!get_json_member(body, "sharedLibraryRoot").is_string()) throw damaged_resource();
    const std::string root = get_trimmed_str(body, "sharedLibraryRoot");
    const std::string author = get_trimmed_str(body, "authorName");
    if (!root.empty()) {
        check_share_text(author, longest_author_name);
        if (!is_valid_library_root(root)) throw bad_request_error("请选择有效的共享文件夹");
        const std::vector own_folders{state.data_root, state.app_dir};
        const auto worker = state.shared<ShareWorkers>().get(root);
        worker->run([=](const auto& progress) { prepare_library(root, own_folders, progress); });
        worker->was_looked_at.clear();
    }
    const DataLock lock(state);
    Json settings = read_storage_settings(state);
    settings["sharedLibraryRoot"] = root;
    settings["authorName"] = author;
    write_storage_settings(lock, settings);
    return reply(settings);
}
