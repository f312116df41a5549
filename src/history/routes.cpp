#include "history/routes.h"

std::vector<http::Route> history_routes()
{
    constexpr auto media_limit = 250 * http::mib;
    return {
        {"GET", "/api/history", http::not_built, media_limit},
        {"GET", "/api/history/{id}", http::not_built, media_limit},
        {"PATCH", "/api/history/{id}", http::not_built, media_limit},
        {"PUT", "/api/history/{id}", http::not_built, media_limit},
        {"DELETE", "/api/history/{id}", http::not_built, media_limit},
        {"POST", "/api/history/{id}/restore", http::not_built, media_limit},
    };
}
