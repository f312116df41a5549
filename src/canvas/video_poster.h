#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "media/poster.h"
#include "store/state.h"

/// As extract_video_poster. A video of the history that has no still picture yet gets this one.
std::optional<std::string> take_video_poster(AppState& state, const std::filesystem::path& video,
    MediaTools tools, const std::function<bool()>& cancelled);

/// Does the same in the background, so that the thumbnail that is asked for next is quick. Waits for media
/// tools that are being downloaded. Does nothing while it is under way for this video.
void prepare_video_poster(AppState& state, const std::filesystem::path& video);
