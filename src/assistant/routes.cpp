#include "assistant/routes.h"

#include "assistant/mark_label.h"
#include "assistant/turn.h"

std::vector<http::Route> assistant_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"POST", "/api/ai-canvases/{id}/assistant", handle_assistant_turn, limit, shown},
        {"POST", "/api/ai-canvases/{id}/dataflow-mark-label", handle_mark_label, limit, shown},
    };
}
