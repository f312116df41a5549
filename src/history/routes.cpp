#include "history/routes.h"

#include "history/handlers.h"

std::vector<http::Route> history_routes()
{
    return http::group_routes({.body_limit = 250 * http::mib},
        {
            {"GET", "/api/history", list_history},
            {"GET", "/api/history/{id}", get_history_entry},
            {"PATCH", "/api/history/{id}", update_history_entry},
            {"PUT", "/api/history/{id}", update_history_entry},
            {"DELETE", "/api/history/{id}", delete_history_entry},
            {"POST", "/api/history/{id}/restore", restore_history_entry},
        });
}
