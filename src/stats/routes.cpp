/*
 * Binds GET on /api/desktop/stats to get_usage_stats.
 */
#include "stats/routes.h"

#include "stats/handler.h"

std::vector<http::Route> stats_routes()
{
    return {
        {"GET", "/api/desktop/stats", get_usage_stats},
    };
}
