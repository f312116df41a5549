#pragma once

#include <string>
#include <unordered_map>

#include "base/json.h"
#include "models/legacy/fields.h"

/// The settings document while the upgrade puts it together.
struct LegacyDraft {
    Json connections = Json::array();
    Json models = Json::array();
    Json routes = Json::object();
    /// Relay profile id → id of the connection that it became or joined.
    std::unordered_map<std::string, std::string> connection_of_profile;

    /// The first connection with this address (in any letter case), key and authentication, or null.
    Json* find_connection(const LegacyEndpoint& endpoint, bool only_enabled = false);

    /// The id of such a connection that is enabled; where there is none it is added under this id and name.
    std::string connect(const LegacyEndpoint& endpoint, const std::string& id, const std::string& name);

    void add_connection(const std::string& id, const std::string& name, const LegacyEndpoint& endpoint,
        bool enabled = true, const Json& max_image_bytes = nullptr);

    /// `model_routes` is an array, empty for a model without routes.
    void add_model(Json model, Json model_routes);
};
