#pragma once

#include <optional>

#include "base/json.h"
#include "store/state.h"

/// Stores a still picture of a video of the history; nothing when none can be taken.
std::optional<Json> make_video_poster(AppState& state, const std::string& video_file_path);

/// Gives a still picture to every video of a work that has none yet. True when one was added.
bool add_missing_posters(AppState& state, const Json& work);
