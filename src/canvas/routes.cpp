#include "canvas/routes.h"

#include "canvas/handlers.h"

std::vector<http::Route> canvas_routes()
{
    constexpr auto media_limit = 250 * http::mib;
    return {
        {"GET", "/api/ai-canvases", list_canvases, media_limit},
        {"POST", "/api/ai-canvases", create_canvas, media_limit},
        {"POST", "/api/ai-canvases/import", import_legacy_work, media_limit},
        {"GET", "/api/ai-canvases/published", list_published_canvases, media_limit},
        {"GET", "/api/ai-canvases/{id}", get_canvas, media_limit},
        {"PATCH", "/api/ai-canvases/{id}", patch_canvas, media_limit},
        {"PUT", "/api/ai-canvases/{id}", set_canvas_favorite, media_limit},
        {"DELETE", "/api/ai-canvases/{id}", delete_canvas, media_limit},
        {"POST", "/api/ai-canvases/{id}/restore", restore_canvas, media_limit},
        {"POST", "/api/ai-canvases/{id}/publish", publish_canvas, media_limit},
        {"POST", "/api/ai-canvases/{id}/assets", upload_canvas_asset, media_limit},
        {"GET", "/api/ai-canvases/{id}/assets/{asset_id}", get_canvas_asset, media_limit},
        {"GET", "/api/assets/{id}", get_generation_asset, media_limit},
    };
}
