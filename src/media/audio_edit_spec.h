#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// How a node of the canvas changes a sound without touching its file, as it is stored under `audioEdit`:
/// {"version", "sourceDuration", "segments": [{"sourceAssetId", "inPoint", "outPoint", "gain", "fadeIn",
/// "fadeOut", "fadeInStart"?, "fadeOutEnd"?}]}, times in seconds of the source. What is kept of it plays in
/// the order of the segments.

/// What an edit is rendered to: 16 bits, stereo.
inline constexpr int edited_frames_per_second = 44'100;
inline constexpr int edited_frame_bytes = 4;

/// Names this state of the edit as the page does. Throws InternalError.
std::string audio_edit_revision(const Json& edit);

/// The seconds that are kept. Throws InternalError for an edit of another sound and one that cannot be made.
double validate_audio_edit(const Json& edit, std::string_view asset_id);

/// A valid edit as a filter graph for ffmpeg, from "[0:a]" to "[out]".
std::string build_audio_edit_graph(const Json& edit);
