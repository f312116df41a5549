#include "nodes/routes.h"

#include "nodes/media_actions.h"
#include "nodes/media_tools.h"
#include "nodes/voices.h"

std::vector<http::Route> nodes_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"GET", "/api/desktop/media", handle_media_tools_status, limit, shown},
        {"POST", "/api/desktop/media", handle_media_tools_download, limit, shown},
        {"POST", "/api/ai-canvases/{id}/media", handle_media_action, limit, shown},
        {"GET", "/api/ai-canvases/{id}/voices", handle_voice_list, limit, shown},
        {"POST", "/api/ai-canvases/{id}/voices", handle_voice_clone, limit, shown},
    };
}
