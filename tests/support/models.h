#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/json.h"

/// Model settings whose only connection leads to `origin`. Each model has an id and a protocol, its kind is
/// "image" unless the protocol is one for videos or for language models.
inline Json make_model_settings(
    const std::string& origin, const std::vector<std::pair<std::string, std::string>>& models)
{
    Json settings{{"version", 2}, {"models", Json::array()}, {"routes", Json::object()},
        {"connections",
            {{{"id", "c"}, {"name", "c"}, {"enabled", true}, {"apiKey", "sk-secret"}, {"baseUrl", origin},
                {"authMode", "bearer"}}}}};
    for (const auto& [id, protocol] : models) {
        const char* const kind = protocol.find("video") != std::string::npos ? "video"
            : protocol == "openai-responses"                                 ? "chat"
                                                                             : "image";
        settings["models"].push_back(
            {{"id", id}, {"kind", kind}, {"series", "other"}, {"label", id}, {"enabled", true},
                {"protocol", protocol}, {"upstreamModelId", id}, {"resolutions", {"1K", "2K"}}});
        settings["routes"][id] = Json::array({{{"connectionId", "c"}}});
    }
    return settings;
}
