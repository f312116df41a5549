#include "generation/routes.h"

#include "generation/handlers.h"

std::vector<http::Route> generation_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"POST", "/api/generate", handle_generate, limit, shown},
        {"GET", "/api/generate/progress", handle_generate_progress, limit, shown},
        {"POST", "/api/generate/recover", handle_generate_recover, limit, shown},
        {"GET", "/api/generate/regenerate", handle_regenerate_status, limit, shown},
        {"POST", "/api/generate/regenerate", handle_regenerate_submit, limit, shown},
        {"GET", "/api/history/{id}/pending-downloads", handle_pending_downloads_list, limit, shown},
        {"POST", "/api/history/{id}/pending-downloads", handle_pending_downloads_retry, limit, shown},
        {"POST", "/api/ai-canvases/{id}/dataflow-results", handle_dataflow_results, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics", handle_job_diagnostics, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics/{kind}", handle_job_diagnostic_image,
            limit, shown},
    };
}
