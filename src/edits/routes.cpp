#include "edits/routes.h"

#include "edits/pixel_operations.h"
#include "edits/subjects.h"

std::vector<http::Route> edits_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"GET", "/api/ai-canvases/{id}/jobs", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs/{request_id}", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/outpaint", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/outpaint", http::not_built, limit, shown},
        {"POST", "/api/generate/local-edit/compose", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/crop", handle_crop, limit, shown},
        {"POST", "/api/ai-canvases/{id}/extract", handle_extract, limit, shown},
        {"POST", "/api/ai-canvases/{id}/magic-wand", handle_magic_wand, limit, shown},
        {"POST", "/api/ai-canvases/{id}/mask-composite", handle_mask_composite, limit, shown},
        {"POST", "/api/ai-canvases/{id}/subjects", handle_subjects, limit, shown},
        {"POST", "/api/ai-canvases/{id}/sam2", handle_sam2, limit, shown},
    };
}
