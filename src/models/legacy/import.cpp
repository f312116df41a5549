/*
 * Builds a version 2 settings document from the older members. Ids are rewritten first, on a copy,
 * and the relay pool is prepared from the result. A shared draft then collects connections from
 * the profiles, models with their routes from the configurations, and finally the canvas services.
 * The profiles have to come first, because routes find their connection through the table that
 * this step fills, and a model's own endpoint may join a connection that already exists.
 */
#include "models/legacy/import.h"

#include <algorithm>
#include <set>
#include <string>
#include <tuple>
#include <unordered_set>

#include "base/text.h"
#include "base/time.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/legacy/draft.h"
#include "models/legacy/fields.h"
#include "models/legacy/ids.h"
#include "models/legacy/pool.h"
#include "models/legacy/services.h"
#include "models/records.h"
#include "models/settings.h"

namespace {

/// The station, with the number or the name of its key behind it unless it is the first.
std::string name_connection(const Json& profile)
{
    std::string name = get_trimmed_str(profile, "stationName");
    if (name.empty()) name = get_trimmed_str(profile, "name");
    if (name.empty()) name = "API";

    const std::string api = get_trimmed_str(profile, "apiName");
    constexpr std::string_view numbered = "API ";
    if (api.empty() || api == "API 01") return strip_copy_suffix(name);
    // "Alpha" with "API 02" gives "Alpha 02", and with "Backup" it gives "Alpha Backup", before
    // strip_copy_suffix is applied.
    return strip_copy_suffix(name + ' ' + (api.starts_with(numbered) ? api.substr(numbered.size()) : api));
}

Json read_image_limit(const Json& profile)
{
    // The newer-looking choice depends on presence alone: a `maxImageBytes` that exists but holds
    // no usable number gives null, without a look at the other member.
    const Json& limit = get_json_member(
        profile, profile.contains("maxImageBytes") ? "maxImageBytes" : "maxReferenceImageBytes");
    const auto bytes = as_unsigned(limit);
    return bytes ? Json(*bytes) : Json(nullptr);
}

/// Profiles with the same address, key and authentication share one connection.
void add_profile_connections(LegacyDraft& draft, const Json& profiles)
{
    std::unordered_set<std::string> taken_names;
    for (const Json& profile : profiles) {
        const std::string id = get_trimmed_str(profile, "id");
        if (id.empty()) continue;
        LegacyEndpoint endpoint = {std::string(trim_end(get_trimmed_str(profile, "baseUrl"), '/')),
            get_trimmed_str(profile, "apiKey"), get_trimmed_str(profile, "authMode")};
        // Settled before the search, so that two profiles with different unknown modes can still
        // share a connection.
        if (!is_auth_mode(endpoint.auth_mode)) endpoint.auth_mode = "bearer";
        const bool enabled = get_json_member(profile, "enabled") != false;

        // A profile without address or key is not compared and gets a connection of its own;
        // otherwise unfinished profiles would fall together.
        const bool complete = !endpoint.base_url.empty() && !endpoint.api_key.empty();
        if (Json* known = complete ? draft.find_connection(endpoint) : nullptr) {
            // One enabled profile is enough to enable the shared connection, whose name and image
            // limit stay those of the first profile.
            if (enabled) (*known)["enabled"] = true;
            draft.connection_of_profile[id] = get_json_str(*known, "id");
            continue;
        }
        draft.add_connection(id, make_unique_connection_name(name_connection(profile), taken_names), endpoint,
            enabled, read_image_limit(profile));
        draft.connection_of_profile[id] = id;
    }
}

// Turns bindings, sorted by preference, into routes in the same order. Several profiles may lead
// to one connection, so what was distinct by profile can repeat here; the first and thus preferred
// route is kept, with its resolutions.
Json build_routes(const LegacyDraft& draft, const std::vector<LegacyBinding>& bindings)
{
    Json routes = Json::array();
    std::unordered_set<std::string> connections;
    std::set<std::tuple<std::string, std::string, std::string>> known;
    for (const LegacyBinding& binding : bindings) {
        const auto connection = draft.connection_of_profile.find(binding.profile_id);
        if (connection == draft.connection_of_profile.end()) continue;
        const std::string& id = connection->second;
        if (is_hidden_image_version_id(binding.upstream_model_id)) continue;
        // A binding without upstream id and protocol adds nothing once its connection has a route.
        // In the other order both stay: a plain route followed by one with a protocol gives two.
        const bool is_plain = binding.upstream_model_id.empty() && binding.protocol.empty();
        if (is_plain && connections.contains(id)) continue;
        if (!known.emplace(id, binding.upstream_model_id, binding.protocol).second) continue;
        connections.insert(id);

        Json route = {{"connectionId", id}};
        if (!binding.upstream_model_id.empty()) route["upstreamModelId"] = binding.upstream_model_id;
        if (!binding.protocol.empty()) route["protocol"] = binding.protocol;
        if (binding.resolutions.is_array()) route["resolutions"] = binding.resolutions;
        routes.push_back(std::move(route));
    }
    return routes;
}

/// The one route of a model that no profile ever listed: its own endpoint.
Json build_own_route(LegacyDraft& draft, const Json& config, const Json& provider_settings)
{
    const LegacyEndpoint endpoint = build_legacy_connection_fields(config, provider_settings);
    if (endpoint.api_key.empty()) return Json::array();
    // Derived from the endpoint alone, so the same endpoint gives the same id on a repeated
    // import. It is used just where no enabled connection fits.
    const std::string id
        = "legacy_" + make_short_hash_id({endpoint.base_url, endpoint.api_key, endpoint.auth_mode}, 16);
    const std::string name = parse_http_url(endpoint.base_url).value().host;
    return Json::array({{{"connectionId", draft.connect(endpoint, id, name)}}});
}

void add_config_models(LegacyDraft& draft, const PreparedRelayPool& pool, const Json& provider_settings)
{
    for (const Json& config : pool.configs) {
        const std::string id = get_trimmed_str(config, "id");
        if (id.empty()) continue;
        const std::string_view kind = get_json_str(config, "mediaKind") == "video" ? "video" : "image";
        Json model = build_model_record(
            config, builtin_model_identities().contains(id, kind, legacy_upstream_id(config)));

        Json routes = Json::array();
        // A model with bindings uses these alone, even if build_routes drops them all. One that is
        // found only in `all_profiles` is switched off without routes instead of falling back to
        // its own endpoint.
        if (const auto bindings = collect_model_profile_views(pool.profiles, id); !bindings.empty())
            routes = build_routes(draft, bindings);
        else if (collect_model_profile_views(pool.all_profiles, id).empty())
            routes = build_own_route(draft, config, provider_settings);
        else
            model["enabled"] = false;
        draft.add_model(std::move(model), std::move(routes));
    }
}

}

Json build_api_settings_from_legacy(const Json& document)
{
    Json older = Json::object();
    for (const char* key : {"modelConfigs", "globalProviderSettings"})
        older[key] = get_json_member(document, key);
    // Works on the copy, and without the default models, which keep their old ids here.
    rewrite_legacy_model_ids(older);
    const Json& provider_settings = get_json_object(older, "globalProviderSettings");

    const PreparedRelayPool pool = prepare_relay_pool(older);
    LegacyDraft draft;
    add_profile_connections(draft, pool.profiles);
    add_config_models(draft, pool, provider_settings);
    add_legacy_services(draft, provider_settings);

    Json settings = {
        {"version", 2},
        {"connections", std::move(draft.connections)},
        {"models", std::move(draft.models)},
        {"routes", std::move(draft.routes)},
        {"updatedAt", format_now_rfc3339()},
    };
    // Both steps take the whole document, so they follow once connections, models and routes are
    // in place.
    normalize_settings_models(settings);
    prune_retired_models(settings);
    return settings;
}
