#pragma once

#include <functional>

#include "base/json.h"
#include "records/canvas_assets.h"

/// Stores the part from `start` to `end` seconds of a sound or a video as a new asset, WAV or MP4, and
/// returns its record. Throws InternalError, and ApiError when it is cancelled.
Json trim_media(AppState& state, const Json& canvas, const EditAssetFile& source, const Json& range,
    const std::function<bool()>& cancelled);
