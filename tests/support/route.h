#pragma once

#include <string>

#include "providers/auth_headers.h"
#include "providers/file_part.h"
#include "providers/route.h"

/// A route as the settings would give it: {"protocol", "model", …}; all other members are those of `extra`.
inline UpstreamRoute make_route(std::string base, Json description = Json::object())
{
    UpstreamRoute route;
    route.request_id = "request-1";
    route.base = std::move(base);
    route.api_key = "sk-secret";
    route.protocol = description.value("protocol", "openai-v1-images-generations");
    route.upstream_model_id = description.value("model", "some-model");
    route.auth_headers = build_auth_headers(nullptr, route.api_key, route.protocol, route.base);
    route.connection_id = "relay";
    route.extra = std::move(description);
    return route;
}

inline FormFilePart make_file(std::string bytes, std::string content_type = "image/png",
    std::string file_name = "a.png", std::string field_name = "referenceFiles")
{
    return {std::move(field_name), std::move(file_name), std::move(content_type),
        std::make_shared<const std::string>(std::move(bytes))};
}
