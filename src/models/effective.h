#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// The model settings that count for one state of the application data: normalised, and restricted to
/// the hosted models while there is a list of them. Everything that asks for a model, a service or a
/// list works on this. Never changes, so any thread may read it.
class EffectiveSettings {
public:
    explicit EffectiveSettings(const Json& document);
    EffectiveSettings(const EffectiveSettings&) = delete;
    EffectiveSettings& operator=(const EffectiveSettings&) = delete;

    /// {"version", "connections", "models", "routes", "updatedAt"}
    const Json& settings() const { return settings_; }
    const Json& models() const { return get_json_array(settings_, "models"); }
    /// The default models that the user chose for the canvas, as stored; null when there are none.
    const Json& canvas_defaults() const { return canvas_defaults_; }
    /// The document holds a list of hosted models: no model has a route of its own.
    bool hosted() const { return hosted_; }

    /// The first enabled model with that id; null when there is none.
    const Json* find_enabled_model(std::string_view id) const;
    /// Null when there is none.
    const Json* find_connection(std::string_view id) const;

private:
    Json settings_;
    Json canvas_defaults_;
    bool hosted_ = false;
    std::unordered_map<std::string_view, const Json*> enabled_models_;
    std::unordered_map<std::string_view, const Json*> connections_;
};

/// The effective settings of the stored data, its older settings brought up to date first. Worked out once
/// for as long as the data stay the same. Throws InternalError.
std::shared_ptr<const EffectiveSettings> load_effective_api_settings(const DataLock& lock);
std::shared_ptr<const EffectiveSettings> load_effective_api_settings(AppState& state);

/// One way to reach a model: a usable connection and what the model is called there.
struct ResolvedModelRoute {
    std::string connection_id;
    std::string base_url; // a plain http or https address, as entered
    std::string api_key; // never blank
    Json auth; // {"authMode" (never empty), "authHeaderName", "authHeaderPrefix"}
    std::string upstream_model_id;
    std::string protocol; // empty when neither route nor model names one
    bool has_path_of_model = true; // its "upstreamPath": not where the route names another protocol
    bool is_perhaps_in_chat = false; // a film whose path in the catalog holds at few relays
    Json resolutions; // those of the route, as stored; null when it leaves them to the model
    Json image_prices_yuan; // those of the route, as stored; null when it has none
    Json max_image_bytes; // the connection's limit, as stored; null when it has none
};

struct ResolvedModel {
    Json view; // build_public_model_view
    std::vector<ResolvedModelRoute> routes; // in the order in which they are to be tried
};

/// A model over one connection, as the route record of the settings says: its `upstreamModelId` and
/// `protocol` come before those of the model. Checks nothing; without a model the route has to name both.
ResolvedModelRoute resolve_connection_route(const Json& connection, const Json& model, const Json& route);

/// Nothing for an unknown or disabled model, and for every model in hosted mode. A model whose routes
/// are all unusable has an empty list.
std::optional<ResolvedModel> resolve_model_route(
    const EffectiveSettings& settings, std::string_view model_id);

/// A model record as the page and the provider calls see it: with the members of `extra` at the top.
Json build_public_model_view(const Json& model);

/// True when the connection is enabled and complete, and its address and authentication serve models
/// of this kind.
bool is_connection_usable(const Json& connection, const Json& model);

/// MiniMax's own hosts serve only MiniMax's image models.
bool is_connection_compatible(const Json& connection, const Json& model, const Json& route);
