#include "assistant/routes.h"

#include "assistant/mark_label.h"

std::vector<http::Route> assistant_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"POST", "/api/ai-canvases/{id}/assistant", http::not_built, limit, shown},
        {"POST", "/api/ai-canvases/{id}/dataflow-mark-label", handle_mark_label, limit, shown},
    };
}
