#include "library/routes.h"

#include "library/handlers.h"

std::vector<http::Route> library_routes()
{
    constexpr auto limit = 8 * http::mib;
    return {
        {"GET", "/api/shared-library/config", get_library_config, limit},
        {"PUT", "/api/shared-library/config", put_library_config, limit},
        {"GET", "/api/shared-library/items", list_library_items, limit},
        {"POST", "/api/shared-library/items/batch", run_batch_action, limit},
        {"POST", "/api/shared-library/items/{id}/metadata", edit_item_metadata, limit},
        {"GET", "/api/shared-library/items/{id}/preview", preview_template_item, limit},
        {"GET", "/api/shared-library/asset/{hash}", serve_library_asset, limit},
        {"POST", "/api/shared-library/publish", publish_shared_item, limit},
        {"POST", "/api/shared-library/import", import_shared_item, limit},
    };
}
