#include "settings/routes.h"

#include "settings/model_lists.h"
#include "settings/view.h"

std::vector<http::Route> settings_routes()
{
    constexpr auto transfer_limit = 2 * http::mib;
    return {
        {"GET", "/api/admin/v2/settings", get_admin_settings},
        {"POST", "/api/admin/v2/providers/suxi", http::not_built},
        {"POST", "/api/admin/v2/connections", http::not_built},
        {"PUT", "/api/admin/v2/connections/order", http::not_built},
        {"PATCH", "/api/admin/v2/connections/{id}", http::not_built},
        {"DELETE", "/api/admin/v2/connections/{id}", http::not_built},
        {"POST", "/api/admin/v2/connections/{id}/test", http::not_built},
        {"POST", "/api/admin/v2/connections/{id}/models", http::not_built},
        {"POST", "/api/admin/v2/models", http::not_built},
        {"PATCH", "/api/admin/v2/models/{id}", http::not_built},
        {"DELETE", "/api/admin/v2/models/{id}", http::not_built},
        {"POST", "/api/admin/v2/models/batch-bind", http::not_built},
        {"POST", "/api/admin/v2/models/batch-prices", http::not_built},
        {"GET", "/api/admin/config-transfer", http::not_built, transfer_limit},
        {"POST", "/api/admin/config-transfer", http::not_built, transfer_limit},
        {"GET", "/api/ai-canvases/models", http::not_built},
        {"GET", "/api/ai-canvases/dataflow-models", get_dataflow_models},
        {"PUT", "/api/ai-canvases/dataflow-model-defaults", http::not_built},
        {"GET", "/api/ai-canvases/capabilities", http::not_built},
        {"GET", "/api/model-options", get_model_options},
    };
}
