#include "assistant/routes.h"

#include "assistant/mark_label.h"
#include "assistant/turn.h"

std::vector<http::Route> assistant_routes()
{
    return http::group_routes({.failures = http::InternalFailures::shown},
        {
            {"POST", "/api/ai-canvases/{id}/assistant", handle_assistant_turn},
            {"POST", "/api/ai-canvases/{id}/dataflow-mark-label", handle_mark_label},
        });
}
