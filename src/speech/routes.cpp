/*
 * Lists the media and voice routes of the desktop and the canvases, which share one handler,
 * http::not_built, one limit of 512 MiB and one failure setting.
 */
#include "speech/routes.h"

std::vector<http::Route> speech_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"GET", "/api/desktop/media", http::not_built, limit, shown},
        {"POST", "/api/desktop/media", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/media", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/voices", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/voices", http::not_built, limit, shown},
    };
}
