#include "canvas/routes.h"

std::vector<http::Route> canvas_routes()
{
    constexpr auto media_limit = 250 * http::mib;
    return {
        {"GET", "/api/ai-canvases", http::not_built, media_limit},
        {"POST", "/api/ai-canvases", http::not_built, media_limit},
        {"POST", "/api/ai-canvases/import", http::not_built, media_limit},
        {"GET", "/api/ai-canvases/published", http::not_built, media_limit},
        {"GET", "/api/ai-canvases/{id}", http::not_built, media_limit},
        {"PATCH", "/api/ai-canvases/{id}", http::not_built, media_limit},
        {"PUT", "/api/ai-canvases/{id}", http::not_built, media_limit},
        {"DELETE", "/api/ai-canvases/{id}", http::not_built, media_limit},
        {"POST", "/api/ai-canvases/{id}/restore", http::not_built, media_limit},
        {"POST", "/api/ai-canvases/{id}/publish", http::not_built, media_limit},
        {"POST", "/api/ai-canvases/{id}/assets", http::not_built, media_limit},
        {"GET", "/api/ai-canvases/{id}/assets/{asset_id}", http::not_built, media_limit},
        {"GET", "/api/assets/{id}", http::not_built, media_limit},
    };
}
