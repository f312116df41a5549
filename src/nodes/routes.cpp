#include "nodes/routes.h"

#include "nodes/media_actions.h"
#include "nodes/media_tools.h"
#include "nodes/voices.h"

std::vector<http::Route> nodes_routes()
{
    return http::group_routes({.failures = http::InternalFailures::shown},
        {
            {"GET", "/api/desktop/media", handle_media_tools_status},
            {"POST", "/api/desktop/media", handle_media_tools_download},
            {"POST", "/api/ai-canvases/{id}/media", handle_media_action},
            {"GET", "/api/ai-canvases/{id}/voices", handle_voice_list},
            {"POST", "/api/ai-canvases/{id}/voices", handle_voice_clone},
        });
}
