#include "library/routes.h"

#include "library/handlers.h"

std::vector<http::Route> library_routes()
{
    return http::group_routes({.body_limit = 8 * http::mib},
        {
            {"GET", "/api/shared-library/config", get_library_config},
            {"PUT", "/api/shared-library/config", put_library_config},
            {"GET", "/api/shared-library/items", list_library_items},
            {"POST", "/api/shared-library/items/batch", run_batch_action},
            {"POST", "/api/shared-library/items/{id}/metadata", edit_item_metadata},
            {"GET", "/api/shared-library/items/{id}/preview", preview_template_item},
            {"GET", "/api/shared-library/asset/{hash}", serve_library_asset},
            {"POST", "/api/shared-library/publish", publish_shared_item},
            {"POST", "/api/shared-library/import", import_shared_item},
        });
}
