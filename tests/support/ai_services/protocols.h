#pragma once

#include <vector>

#include "http/router.h"

/// How the outside services answer when a test has not queued anything. Each is a file of its own that
/// declares its routes like a feature of the program does.
std::vector<http::Route> picture_routes();
std::vector<http::Route> picture_task_routes();
std::vector<http::Route> video_routes();
std::vector<http::Route> speech_routes();
std::vector<http::Route> chat_routes();

inline std::vector<http::Route> protocol_routes()
{
    std::vector<http::Route> all;
    for (const auto routes :
        {picture_routes, picture_task_routes, video_routes, speech_routes, chat_routes}) {
        for (http::Route& route : routes()) all.push_back(std::move(route));
    }
    return all;
}
