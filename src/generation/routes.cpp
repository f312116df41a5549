#include "generation/routes.h"

#include "generation/handlers.h"

std::vector<http::Route> generation_routes()
{
    // An order may carry 16 photos as they lie on a canvas.
    return http::group_routes({.body_limit = 1024 * http::mib, .failures = http::InternalFailures::shown},
        {
            {"POST", "/api/generate", handle_generate},
            {"DELETE", "/api/generate", handle_generate_stop},
            {"GET", "/api/generate/progress", handle_generate_progress},
            {"POST", "/api/generate/recover", handle_generate_recover},
            {"GET", "/api/generate/regenerate", handle_regenerate_status},
            {"POST", "/api/generate/regenerate", handle_regenerate_submit},
            {"GET", "/api/history/{id}/pending-downloads", handle_pending_downloads_list},
            {"POST", "/api/history/{id}/pending-downloads", handle_pending_downloads_retry},
            {"GET", "/api/ai-canvases/{id}/pending-downloads", handle_canvas_pending_downloads},
            {"POST", "/api/ai-canvases/{id}/dataflow-results", handle_dataflow_results},
            {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics", handle_job_diagnostics},
            {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics/{kind}",
                handle_job_diagnostic_image},
        });
}
