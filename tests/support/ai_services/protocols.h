#pragma once

#include <vector>

#include "http/router.h"

/// How the outside services answer when a test has not queued anything. Each is a file of its own that
/// declares its routes like a feature of the program does.
std::vector<http::Route> openai_images();
std::vector<http::Route> google();
std::vector<http::Route> flux2();
std::vector<http::Route> dashscope_pictures();
std::vector<http::Route> dashscope_edits();
std::vector<http::Route> seedream();
std::vector<http::Route> minimax_video();
std::vector<http::Route> minimax_speech();
std::vector<http::Route> openai_responses();
std::vector<http::Route> relay_videos();
std::vector<http::Route> chat();

inline std::vector<http::Route> protocol_routes()
{
    std::vector<http::Route> all;
    for (const auto routes : {openai_images, google, flux2, dashscope_pictures, dashscope_edits, seedream,
             minimax_video, minimax_speech, openai_responses, relay_videos, chat}) {
        for (http::Route& route : routes()) all.push_back(std::move(route));
    }
    return all;
}
