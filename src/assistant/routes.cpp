#include "assistant/routes.h"

std::vector<http::Route> assistant_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"POST", "/api/ai-canvases/{id}/assistant", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/dataflow-mark-label", http::not_built, limit, shown},
    };
}
