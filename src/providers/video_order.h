#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "http/client.h"
#include "providers/file_part.h"
#include "providers/json_body.h"
#include "providers/route.h"

/// Where MiniMax takes orders.
inline constexpr std::string_view minimax_video_path = "/v2/video_generation";

/// Asks at that address for a task that nobody has, which costs nothing: the answer shows whether there are
/// tasks. Nothing when none comes.
std::optional<http::Answer> ask_for_no_task(const UpstreamRoute& route, std::string url);

/// One video generation, as its three request forms get it.
struct VideoOrder {
    const UpstreamRoute& route;
    const GenerationFiles& files;
    std::string url;
    std::string prompt;
    std::optional<std::uint32_t> seconds; // nothing where the user chose no length
    std::string aspect_ratio; // "16:9" or "auto"
    std::string quality; // "2K", or empty
    std::string input_mode; // "references", or how else the pictures are meant
    std::span<const FormFilePart> images;
};

Json send_video_chat(const VideoOrder& order);
Json send_minimax_video(const VideoOrder& order);
Json send_videos_api(const VideoOrder& order);

/// Adds the fields that the user set for the model, except the `reserved` ones. A value that reads as JSON
/// is sent as that.
void add_extra_fields(Json& body, const UpstreamRoute& route, std::span<const std::string_view> reserved);
