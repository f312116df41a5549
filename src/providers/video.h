#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "providers/families.h"
#include "providers/file_part.h"
#include "providers/route.h"
#include "store/state.h"

/// How many pictures an order may have.
struct PictureCount {
    std::uint64_t least = 0;
    std::uint64_t most = 0;
    /// From so many on they may be references; fewer begin and end the film. 0: the first two always do.
    std::uint64_t references = 0;
};

/// Why no film can be ordered there, whatever the order says: its maker sells them in a form that the program
/// doesn't know. Null everywhere else.
const char* find_film_refusal(const UpstreamRoute& route);

/// What the film's maker gets by that way, within the model's settings.
PictureCount count_film_pictures(const UpstreamRoute& route);

/// The shapes among which a user can choose; empty where the maker goes by the pictures, or has only one.
std::vector<OutputSize> list_film_shapes(const UpstreamRoute& route);

/// The dearer mode in which the maker makes a film with a last frame, by its own name; null where there is
/// none.
const char* find_last_frame_mode(const UpstreamRoute& route);

/// Refuses pictures that the model doesn't take, or that would be dropped on their way to it: the film would
/// be paid. To be called before anything is written. Throws ApiError 400.
void check_film_pictures(const UpstreamRoute& route, std::size_t count);

/// Sends one video generation in the form that the route asks for: MiniMax's own, a chat that streams its
/// answer, or the videos API. Gives the provider's reply. Throws InternalError for settings that cannot be
/// sent, else ApiError as post_upstream_json.
Json submit_video_upstream(
    const GenerationFiles& files, const AppState& state, const UpstreamRoute& route, const Json& journal);

/// Orders a finished video of MiniMax once more, at 2K. Gives the number of its task; nothing when the order
/// was accepted without one. Throws ApiError, "UPSTREAM_REJECTED" only when certainly nothing was started.
std::optional<std::string> order_minimax_2k_video(
    const UpstreamRoute& route, const std::string& source_task_id);

/// Ask for a task below the path that took its order; the videos API's own way serves most protocols.
Json ask_videos_api(const AppState& state, const UpstreamRoute& route, const Json& task);
Json ask_minimax_video(const AppState& state, const UpstreamRoute& route, const Json& task);

/// Where the connection takes orders in MiniMax's form; nothing for a relay without such a path.
std::optional<std::string> find_minimax_video_path(const UpstreamRoute& route);
