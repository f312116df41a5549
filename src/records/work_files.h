#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "store/state.h"

/// The media files of works. None of this wants a lock: a new file has a name that nobody knows yet, a stored
/// one never changes.

/// Writes a file of a work beside its final place and moves it there. Throws InternalError.
void save_work_file(const AppState& state, std::string_view relative_path, std::string_view bytes);

/// Gives a stored file a second name, so that either can be deleted without the other. It never changes, so
/// both share their bytes where the file system can do that; else they are copied. `target` is free. Throws
/// InternalError.
void share_stored_file(const std::filesystem::path& file, const std::filesystem::path& target);

/// The same for the name of a new file of a work.
void share_work_file(const AppState& state, std::string_view file_path, std::string_view relative_path);

/// By components: a folder "data2" beside "data" does not lie in it.
bool is_below(const std::filesystem::path& path, const std::filesystem::path& folder);

/// Where a stored `filePath` lies. It may use "\" or be absolute below the data root. Throws ApiError
/// 404 "素材路径不在本机数据目录内".
std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path);

/// The same for what the user looks at or imports. Throws ApiError 400 "素材路径超出本机数据目录", else
/// InternalError.
std::filesystem::path resolve_data_file_path(const AppState& state, std::string_view file_path);

/// The whole file. Throws InternalError.
std::string read_asset_file(const AppState& state, std::string_view file_path);
