#include "history/routes.h"

#include "history/handlers.h"

std::vector<http::Route> history_routes()
{
    constexpr auto media_limit = 250 * http::mib;
    return {
        {"GET", "/api/history", list_history, media_limit},
        {"GET", "/api/history/{id}", get_history_entry, media_limit},
        {"PATCH", "/api/history/{id}", update_history_entry, media_limit},
        {"PUT", "/api/history/{id}", update_history_entry, media_limit},
        {"DELETE", "/api/history/{id}", delete_history_entry, media_limit},
        {"POST", "/api/history/{id}/restore", restore_history_entry, media_limit},
    };
}
