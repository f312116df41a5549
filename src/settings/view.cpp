/*
 * Builds the answer of the settings page from the stored document. Connections and routes are
 * edited as copies, so the stored document keeps its keys. Bound models are counted on the routes
 * as stored, before the copy goes through join_doubled_routes. The handler holds the data lock
 * while it loads the document, lists the locked records and builds the view.
 */
#include "settings/view.h"

#include <unordered_map>

#include "base/text.h"
#include "models/protocols.h"
#include "models/series.h"
#include "models/settings.h"
#include "settings/edit.h"

namespace {

/// Connection id → number of models with a route over it.
std::unordered_map<std::string, unsigned> count_bound_models(const Json& settings)
{
    std::unordered_map<std::string, unsigned> counts;
    for (const auto& [model_id, routes] : get_json_object(settings, "routes").items()) {
        if (!routes.is_array()) continue;
        // The set makes a model count once per connection: two routes of one model over the same
        // connection add 1, not 2.
        std::set<std::string> connections;
        for (const Json& route : routes) connections.insert(get_json_str(route, "connectionId"));
        for (const std::string& connection : connections) ++counts[connection];
    }
    counts.erase("");
    return counts;
}

/// The first and last four characters of a key that has more than ten.
Json preview_key(const std::string& key)
{
    const std::size_t length = count_code_points(key);
    if (length == 0) return nullptr;
    // A short key would be shown almost whole by eight characters. The dots are the same for
    // lengths 1 to 10, so they do not tell the length either.
    if (length <= 10) return "••••••••";
    const std::string_view start = first_code_points(key, 4);
    // Both cuts are made between code points, so no multi-byte character is split. With 12 code
    // points the first 8 are skipped and the last 4 remain.
    const std::string_view end = std::string_view(key).substr(first_code_points(key, length - 4).size());
    return std::string(start).append("…").append(end);
}

}

http::Response get_admin_settings(AppState& state, const http::Request&)
{
    const DataLock lock(state);
    const SharedJson document = load_model_settings(lock);
    return http::json(200,
        build_admin_settings_view(get_json_member(*document, "apiSettingsV2"), list_locked_records(lock)));
}

Json build_admin_settings_view(const Json& settings, const std::set<std::string>& locked)
{
    auto counts = count_bound_models(settings);
    Json connections = get_json_array(settings, "connections");
    for (Json& connection : connections) {
        if (!connection.is_object()) continue;
        const std::string key = get_trimmed_str(connection, "apiKey");
        connection.erase("apiKey");
        connection["hasApiKey"] = !key.empty();
        connection["apiKeyPreview"] = preview_key(key);
        const std::string& id = get_json_str(connection, "id");
        // A key that is present wins over the lock, and the member is absent when it does not
        // apply.
        if (key.empty() && locked.contains(id)) connection["isKeyLocked"] = true;
        // A connection without routes is not in the map, and operator[] then gives 0.
        connection["boundModelCount"] = counts[id];
    }
    Json routes = get_json_member(settings, "routes");
    join_doubled_routes(routes, get_json_member(settings, "models"));
    return {
        {"version", 2},
        {"connections", std::move(connections)},
        {"models", get_json_member(settings, "models")},
        {"routes", std::move(routes)},
        {"updatedAt", get_json_member(settings, "updatedAt")},
        {"series", build_model_series_table()},
        {"protocols", build_protocol_options()},
    };
}

ApiError make_stale_settings_error()
{
    return ApiError(409, "图片模型或 API 线路已变更，请刷新后重试");
}
