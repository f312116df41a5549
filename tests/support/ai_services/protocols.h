#pragma once

#include <vector>

#include "http/router.h"

std::vector<http::Route> dashscope_tasks();
std::vector<http::Route> openai_images();

/// How the outside services answer when a test has not queued anything. Each protocol is a file of its
/// own that declares its routes like a feature of the program does.
inline std::vector<http::Route> protocol_routes()
{
    std::vector<http::Route> all;
    const std::vector<std::vector<http::Route> (*)()> protocols{
        dashscope_tasks,
        openai_images,
    };
    for (const auto routes : protocols) {
        for (http::Route& route : routes()) all.push_back(std::move(route));
    }
    return all;
}
