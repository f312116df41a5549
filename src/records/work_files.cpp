#include "records/work_files.h"

#include <algorithm>
#include <optional>

#include "base/describe_failure.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// The part of a stored path below the data root; nothing for an absolute path that lies elsewhere.
std::optional<std::string> relative_to_data(const AppState& state, std::string_view file_path)
{
    std::filesystem::path path = file_path;
    // The names of the folders above may have a backslash themselves.
    if (is_below(path, state.data_root)) path = path.lexically_relative(state.data_root);
    path = replace_all(path, "\\", "/");
    if (!path.is_absolute()) return path;
    if (!is_below(path, state.data_root)) return std::nullopt;
    return path.lexically_relative(state.data_root);
}

}

bool is_below(const std::filesystem::path& path, const std::filesystem::path& folder)
{
    return std::mismatch(path.begin(), path.end(), folder.begin(), folder.end()).second == folder.end();
}

void save_work_file(const AppState& state, std::string_view relative_path, std::string_view bytes)
{
    const std::filesystem::path path = data_path(state, relative_path);
    describe_failure("无法创建素材目录", [&] { create_folders(path.parent_path()); });

    auto part = path;
    part.replace_extension(new_uuid() + ".tmp");
    try {
        describe_failure("无法写入生成素材", [&] { write_file(part, bytes); });
        std::error_code failure;
        const auto existing = std::filesystem::symlink_status(path, failure).type();
        if (existing == std::filesystem::file_type::none)
            throw InternalError("无法读取素材文件", InternalError(failure));
        if (existing != std::filesystem::file_type::not_found
            && existing != std::filesystem::file_type::regular) {
            throw ApiError(400, "生成素材路径无效");
        }
        require_data_folder(state); // it may have been written in its place
        std::filesystem::rename(part, path, failure);
        if (failure) throw InternalError("无法保存生成素材", InternalError(failure));
        sync_folder(path.parent_path()); // a record is going to name it
    } catch (...) {
        std::error_code ignored;
        std::filesystem::remove(part, ignored);
        throw;
    }
}

void share_stored_file(const std::filesystem::path& file, const std::filesystem::path& target)
{
    std::error_code failure;
    std::filesystem::create_hard_link(file, target, failure);
    if (failure) write_file(target, describe_failure("生成素材无法读取", [&] { return read_file(file); }));
}

void share_work_file(const AppState& state, std::string_view file_path, std::string_view relative_path)
{
    const std::filesystem::path target = data_path(state, relative_path);
    describe_failure("无法创建素材目录", [&] { create_folders(target.parent_path()); });
    describe_failure(
        "无法写入生成素材", [&] { share_stored_file(resolve_asset_file(state, file_path), target); });
    sync_folder(target.parent_path());
}

std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path)
{
    const auto relative = relative_to_data(state, file_path);
    if (!relative) throw ApiError(404, "素材路径不在本机数据目录内");
    return data_path(state, *relative);
}

std::filesystem::path resolve_data_file_path(const AppState& state, std::string_view file_path)
{
    const auto relative = relative_to_data(state, file_path);
    if (!relative) throw bad_request_error("素材路径超出本机数据目录");
    return data_path(state, *relative);
}

std::string read_asset_file(const AppState& state, std::string_view file_path)
{
    const auto path = resolve_asset_file(state, file_path);
    return describe_failure("生成素材无法读取", [&] { return read_file(path); });
}
