#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Still pictures of the videos of the history.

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
