/*
 * Prepares the older relay pool for conversion: profiles are normalized, configurations with a key
 * of their own are merged in unless that was done before, and a purged copy is made next to the
 * full one. The purge drops ids not only from a profile's model lists but also from its tables
 * keyed by model id. Which ids go is decided by `classify_ids` over all configurations and by the
 * hidden upstream names within each profile. The configurations passed on are chosen last, since
 * that choice depends on what the purged profiles still list.
 */
#include "models/legacy_pool.h"

#include <algorithm>
#include <string>
#include <unordered_set>

#include "base/text.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/legacy_images.h"
#include "models/legacy_import.h"
#include "models/records.h"

namespace {

using Ids = std::unordered_set<std::string>;

// False for anything that is not a text, which lets the purge treat such elements like unknown
// ids.
bool is_text_in(const Json& value, const Ids& ids)
{
    return value.is_string() && ids.contains(value.get_ref<const std::string&>());
}

void add_texts(Ids& ids, const Json& list)
{
    for (const Json& id : list) {
        if (id.is_string()) ids.insert(id);
    }
}

/// The ids that some profile lists.
Ids collect_served_ids(const Json& profiles)
{
    Ids ids;
    for (const Json& profile : profiles) add_texts(ids, get_json_array(profile, "modelIds"));
    return ids;
}

/// The pool's profiles with the members that every later step expects.
Json normalize_profiles(const Json& pool)
{
    Json profiles = Json::array();
    // Taken by value on purpose: the copy is changed and then moved into the result, while the
    // document stays untouched.
    for (Json profile : get_json_array(pool, "profiles")) {
        if (!profile.is_object()) continue;
        // `emplace` writes only where the key is absent, so a station that the profile already
        // names is never replaced.
        profile.emplace("stationId", get_json_member(profile, "id"));
        profile.emplace("stationName", get_json_member(profile, "name"));
        profile.emplace("apiName", "API 01");
        // Unlike the members above, a `modelIds` of the wrong type is replaced too, because later
        // steps append to it.
        if (!get_json_member(profile, "modelIds").is_array()) profile["modelIds"] = Json::array();
        profiles.push_back(std::move(profile));
    }
    return profiles;
}

/// "API 01" for the first key of a station.
std::string name_next_api(const Json& profiles, const std::string& station_id)
{
    // Counts the station's known profiles and adds one for the new one: none gives "API 01", nine
    // give "API 10".
    const auto number = 1 + std::count_if(profiles.begin(), profiles.end(), [&](const Json& profile) {
        return relay_profile_station_id(profile) == station_id;
    });
    return (number < 10 ? "API 0" : "API ") + std::to_string(number);
}

Json make_profile(const Json& profiles, const LegacyEndpoint& endpoint)
{
    const auto find = [&](auto test) { return std::find_if(profiles.begin(), profiles.end(), test); };

    const std::string first_id
        = "import_" + make_short_hash_id({endpoint.base_url, endpoint.api_key, endpoint.auth_mode}, 24);
    std::string id = first_id;
    // Tries the bare id first, then the suffixes "_1", "_2" and so on until no profile has it. A
    // disabled profile with the same endpoint can hold the bare id, as it is not reused.
    for (int n = 1;
         find([&](const Json& profile) { return get_json_str(profile, "id") == id; }) != profiles.end(); ++n)
        id = first_id + '_' + std::to_string(n);

    std::string station_id, station_name;
    // Key and state of the neighbour do not matter. Sharing the base URL, apart from a trailing
    // slash in the stored one, puts the new key into the same station.
    const auto neighbour = find([&](const Json& profile) {
        return trim_end(get_json_str(profile, "baseUrl"), '/') == endpoint.base_url;
    });
    if (neighbour != profiles.end()) {
        station_id = relay_profile_station_id(*neighbour);
        station_name = get_trimmed_str(*neighbour, "stationName");
        if (station_name.empty()) station_name = get_trimmed_str(*neighbour, "name");
    } else {
        station_id = "station_" + make_short_hash_id({endpoint.base_url}, 20);
        // Requires a base URL that parses, as the host serves as the name of a new station.
        station_name = parse_http_url(endpoint.base_url).value().host;
    }
    if (station_name.empty()) station_name = "API";

    return {
        {"id", id},
        {"stationId", station_id},
        {"stationName", station_name},
        {"apiName", name_next_api(profiles, station_id)},
        {"name", station_name},
        {"baseUrl", endpoint.base_url},
        {"apiKey", endpoint.api_key},
        {"authMode", endpoint.auth_mode},
        {"enabled", true},
        {"modelIds", Json::array()},
    };
}

/// Adds image configurations that no profile serves yet to the profile of their endpoint.
void import_configs(Json& profiles, const Json& configs, const Json& provider_settings)
{
    // Grows with each import, so a later configuration with the same id is skipped.
    Ids served = collect_served_ids(profiles);
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        if (get_json_str(config, "mediaKind") == "video" || is_excluded_catalog_model(config)
            || served.contains(id))
            continue;
        const LegacyEndpoint endpoint = build_legacy_connection_fields(config, provider_settings);
        // Without a key there is nothing to build a profile from; the configuration itself can
        // still be passed on by `prepare_relay_pool`.
        if (endpoint.api_key.empty()) continue;

        // A profile is reused only if URL, key and mode all match and it is not explicitly
        // disabled. Two keys at one URL therefore end up in two profiles of one station.
        auto profile = std::find_if(profiles.begin(), profiles.end(), [&](const Json& known) {
            return get_json_member(known, "enabled") != false
                && trim_end(get_json_str(known, "baseUrl"), '/') == endpoint.base_url
                && get_json_str(known, "apiKey") == endpoint.api_key
                && get_json_str(known, "authMode") == endpoint.auth_mode;
        });
        if (profile == profiles.end()) {
            profiles.push_back(make_profile(profiles, endpoint));
            // The append may have moved the elements, so the iterator from the search must not be
            // used any more.
            profile = profiles.end() - 1;
        }
        (*profile)["modelIds"].push_back(id);
        served.insert(id);
    }
}

/// Which ids of older configurations a profile may list.
struct LivingIds {
    // Takes precedence over `kept`, which may hold the same id.
    Ids excluded;
    Ids kept;

    bool is_excluded(const std::string& id) const
    {
        return is_hidden_image_version_id(id) || excluded.contains(id);
    }
};

LivingIds classify_ids(const Json& configs)
{
    LivingIds ids;
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        const bool is_image = get_json_str(config, "mediaKind") == "image";
        if (is_image && is_excluded_catalog_model(config)) ids.excluded.insert(id);
        // Images that fail this test are not excluded yet: they survive where a profile has
        // discovered them.
        if (!is_image || is_kept_legacy_image(config)) ids.kept.insert(id);
    }
    return ids;
}

// Works in two rounds: first everything excluded or hidden leaves the lists and tables, then
// `modelIds` loses what is neither kept nor discovered.
void purge_profile(Json& profile, const LivingIds& ids)
{
    // Must be complete before anything is erased, because the two tables it is read from are
    // themselves purged below.
    Ids hidden;
    for (const auto& [id, upstream] : get_json_object(profile, "modelUpstreamIds").items()) {
        if (upstream.is_string() && is_hidden_image_version_id(upstream.get_ref<const std::string&>()))
            hidden.insert(id);
    }
    for (const auto& [id, bindings] : get_json_object(profile, "modelBindings").items()) {
        // A single hidden binding condemns the id, even if its other bindings are fine.
        if (bindings.is_array() && std::any_of(bindings.begin(), bindings.end(), [](const Json& binding) {
                return is_hidden_image_version_id(get_json_str(binding, "upstreamModelId"));
            }))
            hidden.insert(id);
    }
    const auto is_gone = [&](const std::string& id) { return ids.is_excluded(id) || hidden.contains(id); };

    const auto remove_elements = [&](const char* key, auto test) {
        // Looks before it indexes: `profile[key]` on a missing member would create it as null.
        if (get_json_member(profile, key).is_array())
            std::erase_if(profile[key].get_ref<Json::array_t&>(), test);
    };
    // Elements that are not texts pass this round; the last step removes them from `modelIds`.
    for (const char* list : {"modelIds", "discoveredImageModelIds"})
        remove_elements(list, [&](const Json& id) { return id.is_string() && is_gone(id); });
    for (const char* table :
        {"modelProtocols", "modelUpstreamIds", "modelPriorities", "modelResolutions", "modelBindings"}) {
        if (!get_json_member(profile, table).is_object()) continue;
        // These tables have model ids as keys. If "a" is hidden, its protocol, priority and other
        // entries go along with it, so none refers to a model the profile no longer lists.
        std::erase_if(profile[table].get_ref<Json::object_t&>(),
            [&](const auto& entry) { return is_gone(entry.first); });
    }
    Ids discovered;
    add_texts(discovered, get_json_array(profile, "discoveredImageModelIds"));
    // An id in `kept` needs no discovery, and a discovered one need not be in `kept`; only ids
    // missing from both go.
    remove_elements(
        "modelIds", [&](const Json& id) { return !is_text_in(id, ids.kept) && !is_text_in(id, discovered); });
}

/// Some model families have a name of their own in the catalog.
void apply_catalog_label(Json& config)
{
    const std::string upstream = legacy_upstream_id(config);
    for (const Json& version : get_json_array(builtin_catalog(), "imageVersions")) {
        const std::string& family = get_json_str(version, "family");
        // Other families keep the label of the older configuration. The first version with the
        // same upstream name decides.
        if ((family == "nano-banana" || family == "adai")
            && equal_ignoring_ascii_case(get_json_str(version, "upstreamModelId"), upstream)) {
            config["label"] = get_json_member(version, "label");
            return;
        }
    }
}

}

PreparedRelayPool prepare_relay_pool(const Json& document)
{
    const Json& provider_settings = get_json_object(document, "globalProviderSettings");
    const Json& pool = get_json_object(provider_settings, "relayPool");
    const Json& configs = get_json_array(document, "modelConfigs");

    PreparedRelayPool prepared;
    prepared.all_profiles = normalize_profiles(pool);
    // The flag prevents a second import, which could bring back models that have since been taken
    // out of the profiles.
    if (!get_json_flag(pool, "legacyImported"))
        import_configs(prepared.all_profiles, configs, provider_settings);
    // From here on the two differ: only `profiles` is purged, `all_profiles` keeps what was
    // imported.
    prepared.profiles = prepared.all_profiles;

    const LivingIds ids = classify_ids(configs);
    for (Json& profile : prepared.profiles) purge_profile(profile, ids);

    // Taken from the purged copy, so an id that lost its last profile no longer counts as served.
    const Ids served = collect_served_ids(prepared.profiles);
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        if (ids.is_excluded(id) || is_excluded_catalog_model(config)) continue;
        // Kept ids pass even if no profile lists them; the others need a listing that outlived the
        // purge.
        if (!ids.kept.contains(id) && !served.contains(id)) continue;
        prepared.configs.push_back(config);
        apply_catalog_label(prepared.configs.back());
    }
    return prepared;
}
