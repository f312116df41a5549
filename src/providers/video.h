#pragma once

#include "base/json.h"
#include "providers/file_part.h"
#include "providers/route.h"
#include "store/state.h"

/// Sends one video generation in the form that the route asks for: MiniMax's own, a chat that streams its
/// answer, or the videos API. Gives the provider's reply. Throws InternalError for settings that cannot be
/// sent, else ApiError as post_upstream_json.
Json submit_video_upstream(const GenerationFiles& files, const UpstreamRoute& route, const Json& journal);

/// Ask for a task below the path that took its order; the videos API's own way serves most protocols.
Json ask_videos_api(const AppState& state, const UpstreamRoute& route, const Json& task);
Json ask_minimax_video(const AppState& state, const UpstreamRoute& route, const Json& task);
