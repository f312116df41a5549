#include "generation/routes.h"

std::vector<http::Route> generation_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"POST", "/api/generate", http::not_built, limit, shown},
        {"GET", "/api/generate/progress", http::not_built, limit, shown},
        {"POST", "/api/generate/recover", http::not_built, limit, shown},
        {"GET", "/api/generate/regenerate", http::not_built, limit, shown},
        {"POST", "/api/generate/regenerate", http::not_built, limit, shown},
        {"GET", "/api/history/{id}/pending-downloads", http::not_built, limit, shown},
        {"POST", "/api/history/{id}/pending-downloads", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/dataflow-results", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics", http::not_built, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/diagnostics/{kind}", http::not_built, limit, shown},
    };
}
