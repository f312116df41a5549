#include "canvas/routes.h"

#include "canvas/handlers.h"

std::vector<http::Route> canvas_routes()
{
    return {
        {"GET", "/api/ai-canvases", list_canvases},
        {"POST", "/api/ai-canvases", create_canvas},
        {"POST", "/api/ai-canvases/import", import_legacy_work},
        {"GET", "/api/ai-canvases/published", list_published_canvases},
        {"GET", "/api/ai-canvases/{id}", get_canvas},
        {"PATCH", "/api/ai-canvases/{id}", patch_canvas},
        {"PUT", "/api/ai-canvases/{id}", set_canvas_favorite},
        {"DELETE", "/api/ai-canvases/{id}", delete_canvas},
        {"POST", "/api/ai-canvases/{id}/restore", restore_canvas},
        {"POST", "/api/ai-canvases/{id}/publish", publish_canvas},
        {"POST", "/api/ai-canvases/{id}/assets", upload_canvas_asset},
        {"GET", "/api/ai-canvases/{id}/assets/{asset_id}", get_canvas_asset},
        {"GET", "/api/assets/{id}", get_work_file},
    };
}
