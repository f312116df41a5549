#include "settings/export.h"

#include "base/time.h"
#include "models/migrate.h"
#include "settings/connection_auth.h"
#include "settings/transfer_fields.h"

namespace {

Json load_settings(AppState& state)
{
    const DataLock lock(state);
    return read_api_settings_v2(*load_and_migrate_model_settings(lock));
}

/// Models of the program that are neither enabled nor routed are left to the catalog of the other machine.
bool is_model_exported(const Json& model, const Json& routes)
{
    return !get_json_flag(model, "builtin") || get_json_flag(model, "enabled")
        || routes.contains(get_json_str(model, "id"));
}

}

http::Response export_api_settings(AppState& state, const http::Request&)
{
    const Json settings = load_settings(state);
    // Older versions took any text for an address. No other machine could read such a connection.
    Json connections = Json::array(), left_out = Json::array();
    for (const Json& connection : get_json_array(settings, "connections")) {
        if (read_base_url(connection).empty()) {
            left_out.push_back(get_trimmed_str(connection, "name", get_json_str(connection, "id")));
        } else {
            connections.push_back(pick_connection_fields(connection));
        }
    }
    Json routes = Json::object();
    for (const auto& [model_id, list] : get_json_object(settings, "routes").items()) {
        if (!list.is_array()) continue;
        Json picked = pick_routes(list);
        if (!picked.empty()) routes[model_id] = std::move(picked);
    }
    Json models = Json::array();
    for (const Json& model : get_json_array(settings, "models")) {
        if (is_model_exported(model, routes)) models.push_back(pick_model_fields(model));
    }
    return http::json(200,
        {{"format", transfer_format}, {"version", 2}, {"exportedAt", format_now_rfc3339()},
            {"connections", std::move(connections)}, {"models", std::move(models)},
            {"routes", std::move(routes)}, {"leftOut", std::move(left_out)}});
}
