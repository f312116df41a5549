#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// The works of the history and their files.

/// A copy of the local user's generation with its `assets`, in their order. A deleted one is found as
/// well. Takes the data lock. Throws CodedApiError 404 "生成结果不存在".
Json load_user_generation_with_assets(AppState& state, std::string_view generation_id);

/// Writes a file of a work beside its final place and moves it there. Takes no lock: callers that write
/// into the journal folder hold it. Throws CodedApiError.
void save_generation_asset(const AppState& state, std::string_view relative_path, std::string_view bytes);

/// Where a stored `filePath` lies. It may use "\" or be absolute below the data root. Throws CodedApiError
/// 404 "素材路径不在本机数据目录内".
std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path);

/// The whole file. Throws CodedApiError.
std::string read_asset_file(AppState& state, std::string_view file_path);
