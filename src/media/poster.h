#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "store/state.h"

enum class MediaTools {
    required, // missing ones are downloaded, and the call fails until they are there
    if_installed,
};

/// A frame of the video as JPEG; nothing when none can be taken. Throws CodedApiError, with the code
/// MEDIA_TOOLS_REQUIRED for missing tools.
std::optional<std::string> extract_video_poster(
    AppState& state, const std::filesystem::path& video, MediaTools tools);
