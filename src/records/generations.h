#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"
#include "store/works.h"

/// The works of the history and their files.

/// A copy of the local user's generation with its `assets`, in their order. A deleted one is found as
/// well. Takes the data lock. Throws ApiError 404 "生成结果不存在".
Json load_user_generation_with_assets(AppState& state, std::string_view generation_id);

/// Writes a file of a work beside its final place and moves it there. Wants no lock: that takes seconds for a
/// film, and nobody knows the file yet. Throws InternalError.
void save_generation_asset(const AppState& state, std::string_view relative_path, std::string_view bytes);

/// Gives a stored file a second name, so that either can be deleted without the other. It never changes, so
/// both share their bytes where the file system can do that; else they are copied. `target` is free. Throws
/// InternalError.
void share_stored_file(const std::filesystem::path& file, const std::filesystem::path& target);

/// The same for the name of a new file of a work.
void share_generation_asset(
    const AppState& state, std::string_view file_path, std::string_view relative_path);

/// Where a stored `filePath` lies. It may use "\" or be absolute below the data root. Throws ApiError
/// 404 "素材路径不在本机数据目录内".
std::filesystem::path resolve_asset_file(const AppState& state, std::string_view file_path);

/// The same for what the user looks at or imports. Throws ApiError 400 "素材路径超出本机数据目录", else
/// InternalError.
std::filesystem::path resolve_data_file_path(const AppState& state, std::string_view file_path);

/// The record of a file whose work the user still sees in the history. Throws ApiError 404 "图片不存在".
Json find_owned_generation_asset(const Works& works, std::string_view user_id, std::string_view asset_id);

/// Its whole content. Throws as the two above, and InternalError.
std::string load_owned_generation_asset(
    const AppState& state, const Works& works, std::string_view user_id, std::string_view asset_id);

/// The whole file. Wants no lock either: a stored one never changes. Throws InternalError.
std::string read_asset_file(const AppState& state, std::string_view file_path);

/// Where a frame of a video is kept for thumbnails, by the digest of the video. It goes with the video, and
/// is made again for another copy.
std::filesystem::path kept_frame_path(const AppState& state, std::string_view video_digest);

/// Stores the still picture of a video: {`filePath`, `mimeType`, `width`, `height`}. Throws InternalError.
Json save_poster_file(const AppState& state, std::string_view poster_jpeg);

/// True for a video that has a place for a still picture among the files of its work, but none there.
bool lacks_poster(const Json& assets, const Json& video);

/// True for the still picture of a video among the files of its work, which is no result of its own.
bool is_poster(const Json& assets, const Json& picture);

/// Adds a still picture to a video of the history that has none; it then stands right before the video. Does
/// nothing for other files. Takes the data lock. Throws ApiError: 404 "视频路径无效" and others.
void save_video_poster_asset(
    AppState& state, const std::filesystem::path& video_path, std::string_view poster_jpeg);
