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

void check_apart_from_own_data(const AppState& state, const fs::path& root)
{
    std::error_code failure;
    const auto resolve = [&](const fs::path& path) {
        fs::path resolved = fs::canonical(path, failure);
        if (failure) throw unreachable_library();
        return resolved;
    };
    const fs::path library = resolve(root);
    for (const fs::path& own : {resolve(state.data_root), resolve(state.app_dir)}) {
        if (is_within(library, own) || is_within(own, library)) {
            throw bad_request_error("共享目录不能与本机应用数据目录重叠");
        }
    }
}

/// A manifest that is there stays as it is.
void prepare_manifest(const fs::path& path)
{
    try {
        if (!is_library_manifest(read_json_guarded(path))) throw damaged_resource();
    } catch (const InternalError& error) {
        if (!is_not_found_error(error)) throw damaged_resource();
        write_json_file(
            path, {{"version", 1}, {"name", "共享资源库"}, {"categories", {"素材", "提示词", "画布模板"}}});
    }
}

/// Proves that files can be written to the folder and read back.
void probe_library_folder(const fs::path& folder)
{
    create_folders(folder);
    const fs::path probe = folder / (".tmp." + new_uuid());
    const auto remove_probe = [&] {
        std::error_code failure;
        return fs::remove(probe, failure);
    };
    write_file_atomically(probe, probe_text);
    std::string content;
    try {
        content = read_file(probe);
    } catch (const InternalError&) {
        remove_probe();
        throw;
    }
    if (!remove_probe()) throw unreachable_library();
    if (content != probe_text) throw damaged_resource();
}

void prepare_library(const AppState& state, const fs::path& root)
{
    reach_library([&] {
        const fs::path manifest = resolve_below(root, library_manifest_path(root).filename().native());
        create_folders(root);
        check_apart_from_own_data(state, root);
        prepare_manifest(manifest);
        for (const char* folder : {"items", "assets", "thumbs"}) {
            probe_library_folder(resolve_below(root, folder));
        }
    });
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
        if (!is_library_root_answering(state, root)) throw unreachable_library();
        prepare_library(state, root);
    }
    const DataLock lock(state);
    Json settings = read_storage_settings(state);
    settings["sharedLibraryRoot"] = root;
    settings["authorName"] = author;
    write_storage_settings(lock, settings);
    return reply(settings);
}
