#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "store/state.h"

enum class MediaTools {
    required, // missing ones are downloaded, and the call fails until they are there
    if_installed,
};

/// A frame of the video as JPEG; nothing when none can be taken. It is kept below the data root for all
/// videos with the same content. `cancelled` is true once nobody waits for it any more. Throws InternalError;
/// ApiError with the code MEDIA_TOOLS_REQUIRED for missing tools, and when it is cancelled.
std::optional<std::string> extract_video_poster(AppState& state, const std::filesystem::path& video,
    MediaTools tools, const std::function<bool()>& cancelled = {});
