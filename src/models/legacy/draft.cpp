#include "models/legacy/draft.h"

#include "base/text.h"

Json* LegacyDraft::find_connection(const LegacyEndpoint& endpoint, bool only_enabled)
{
    for (Json& connection : connections) {
        if (equal_ignoring_ascii_case(get_json_str(connection, "baseUrl"), endpoint.base_url)
            && get_json_str(connection, "apiKey") == endpoint.api_key
            && get_json_str(connection, "authMode") == endpoint.auth_mode
            && (!only_enabled || get_json_flag(connection, "enabled")))
            return &connection;
    }
    return nullptr;
}

std::string LegacyDraft::connect(
    const LegacyEndpoint& endpoint, const std::string& id, const std::string& name)
{
    // The model has worked so far, whatever the user has done with a relay profile of the same key.
    if (const Json* known = find_connection(endpoint, true)) return get_json_str(*known, "id");
    add_connection(id, name, endpoint);
    return id;
}

void LegacyDraft::add_connection(const std::string& id, const std::string& name,
    const LegacyEndpoint& endpoint, bool enabled, const Json& max_image_bytes)
{
    connections.push_back({
        {"id", id},
        {"name", name},
        {"baseUrl", endpoint.base_url},
        {"apiKey", endpoint.api_key},
        {"authMode", endpoint.auth_mode},
        {"enabled", enabled},
        {"maxImageBytes", max_image_bytes},
    });
}

void LegacyDraft::add_model(Json model, Json model_routes)
{
    if (!model_routes.empty()) routes[get_json_str(model, "id")] = std::move(model_routes);
    models.push_back(std::move(model));
}
