#include "server/routes.h"

#include "account/routes.h"
#include "assistant/routes.h"
#include "canvas/routes.h"
#include "edits/routes.h"
#include "generation/routes.h"
#include "history/routes.h"
#include "library/routes.h"
#include "nodes/routes.h"
#include "server/activity.h"
#include "server/health.h"
#include "server/interface_files.h"
#include "server/later.h"
#include "settings/routes.h"
#include "stats/routes.h"

http::Router build_router()
{
    http::Router router;
    for (const auto routes :
        {account_routes, assistant_routes, canvas_routes, edits_routes, generation_routes, history_routes,
            library_routes, nodes_routes, settings_routes, stats_routes}) {
        router.add(routes());
    }
    router.add({
        {"GET", "/api/desktop/health", get_health},
        {"GET", "/api/desktop/activity", get_activity},
        {"GET", "/api/desktop/answers/{id}", get_later_answer},
        {"DELETE", "/api/desktop/answers/{id}", forget_later_answer},
    });
    router.set_fallback(serve_web_ui);
    return router;
}
