#include "stats/routes.h"

std::vector<http::Route> stats_routes()
{
    return {
        {"GET", "/api/desktop/stats", http::not_built},
    };
}
