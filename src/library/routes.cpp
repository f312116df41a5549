#include "library/routes.h"

std::vector<http::Route> library_routes()
{
    constexpr auto limit = 8 * http::mib;
    return {
        {"GET", "/api/shared-library/config", http::not_built, limit},
        {"PUT", "/api/shared-library/config", http::not_built, limit},
        {"GET", "/api/shared-library/items", http::not_built, limit},
        {"POST", "/api/shared-library/items/batch", http::not_built, limit},
        {"POST", "/api/shared-library/items/{id}/metadata", http::not_built, limit},
        {"GET", "/api/shared-library/items/{id}/preview", http::not_built, limit},
        {"GET", "/api/shared-library/asset/{hash}", http::not_built, limit},
        {"POST", "/api/shared-library/publish", http::not_built, limit},
        {"POST", "/api/shared-library/import", http::not_built, limit},
    };
}
