#include "settings/routes.h"

#include "settings/batch.h"
#include "settings/canvas_defaults.h"
#include "settings/connections.h"
#include "settings/export.h"
#include "settings/import.h"
#include "settings/model_lists.h"
#include "settings/models.h"
#include "settings/probe.h"
#include "settings/relay_keys.h"
#include "settings/view.h"

std::vector<http::Route> settings_routes()
{
    constexpr auto transfer_limit = 2 * http::mib;
    return {
        {"GET", "/api/admin/v2/settings", get_admin_settings},
        {"POST", "/api/admin/v2/providers/suxi", quick_add_relay_keys},
        {"POST", "/api/admin/v2/connections", create_connection},
        {"PUT", "/api/admin/v2/connections/order", reorder_connections},
        {"PATCH", "/api/admin/v2/connections/{id}", update_connection},
        {"DELETE", "/api/admin/v2/connections/{id}", delete_connection},
        {"POST", "/api/admin/v2/connections/{id}/test", test_connection},
        {"POST", "/api/admin/v2/connections/{id}/models", list_connection_models},
        {"POST", "/api/admin/v2/models", create_model},
        {"PATCH", "/api/admin/v2/models/{id}", update_model},
        {"DELETE", "/api/admin/v2/models/{id}", delete_model},
        {"POST", "/api/admin/v2/models/batch-save", save_models},
        {"POST", "/api/admin/v2/models/batch-bind", batch_bind_models},
        {"POST", "/api/admin/v2/models/batch-prices", batch_set_prices},
        {"GET", "/api/admin/config-transfer", export_api_settings, transfer_limit},
        {"POST", "/api/admin/config-transfer", import_api_settings, transfer_limit},
        {"GET", "/api/ai-canvases/models", get_canvas_models},
        {"GET", "/api/ai-canvases/dataflow-models", get_dataflow_models},
        {"PUT", "/api/ai-canvases/dataflow-model-defaults", put_dataflow_model_defaults},
        {"GET", "/api/ai-canvases/capabilities", get_canvas_capabilities},
        {"GET", "/api/model-options", get_model_options},
    };
}
