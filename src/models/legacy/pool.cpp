/*
 * Turns the relay pool of an older settings document into profiles that list only living models,
 * together with the configurations that become models. Profiles are copied out of the document,
 * and unless the pool is flagged as imported, configurations that have a key of their own are
 * folded into them. That full set is kept, and a second copy is purged with the id sets from
 * `classify_ids`. What the purged copy still lists then helps to decide which configurations are
 * passed on, so import, copy, purge and final selection have to run in this order.
 */
#include "models/legacy/pool.h"

#include <algorithm>
#include <string>
#include <unordered_set>

#include "base/text.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/legacy/fields.h"
#include "models/names.h"
#include "models/records.h"
#include "models/settings.h"

namespace {

using Ids = std::unordered_set<std::string>;

/// The ids that some profile lists.
Ids collect_served_ids(const Json& profiles)
{
    Ids ids;
    for (const Json& profile : profiles) {
        for (const Json& id : get_json_array(profile, "modelIds")) {
            if (id.is_string()) ids.insert(id);
        }
    }
    return ids;
}

Json read_profiles(const Json& pool)
{
    Json profiles = Json::array();
    for (const Json& profile : get_json_array(pool, "profiles")) {
        // Members are written by key below, which the JSON library refuses for anything but an
        // object or null.
        if (!profile.is_object()) continue;
        profiles.push_back(profile);
        // Written for each profile, even when the source lacks the list: `import_configs` appends
        // to this member and `purge_profile` takes a reference to it as an array.
        profiles.back()["modelIds"] = get_json_array(profile, "modelIds");
    }
    return profiles;
}

/// "API 01" for the first key of a station.
std::string name_next_api(const Json& profiles, const std::string& station_id)
{
    // The profile being made is not in `profiles` yet, hence the 1: two known keys of the station
    // give "API 03", nine give "API 10".
    const auto number = 1 + std::ranges::count_if(profiles, [&](const Json& profile) {
        return relay_profile_station_id(profile) == station_id;
    });
    return (number < 10 ? "API 0" : "API ") + std::to_string(number);
}

Json make_profile(const Json& profiles, const LegacyEndpoint& endpoint)
{
    const std::string first_id
        = "import_" + make_short_hash_id({endpoint.base_url, endpoint.api_key, endpoint.auth_mode}, 24);
    std::string id = first_id;
    // The id can be taken although no profile was reused, for instance by a disabled one with the
    // same endpoint. The attempts are then `first_id`, `first_id_1`, `first_id_2` and so on.
    for (int n = 1; find_by_id(profiles, id); ++n) id = first_id + '_' + std::to_string(n);

    std::string station_id, station_name;
    // The same base URL is enough here, whatever the key and even if the profile is disabled: a
    // further key joins the station that is already there and takes over its name.
    const auto neighbour = std::ranges::find_if(profiles, [&](const Json& profile) {
        return trim_end(get_json_str(profile, "baseUrl"), '/') == endpoint.base_url;
    });
    if (neighbour != profiles.end()) {
        station_id = relay_profile_station_id(*neighbour);
        station_name = get_trimmed_str(*neighbour, "stationName");
        if (station_name.empty()) station_name = get_trimmed_str(*neighbour, "name");
    } else {
        station_id = "station_" + make_short_hash_id({endpoint.base_url}, 20);
        // The host is read straight from the parsed result, so the endpoint has to hold a base URL
        // that parses.
        station_name = parse_http_url(endpoint.base_url).value().host;
    }
    // Reached with an empty name when the neighbour has neither `stationName` nor `name`.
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
    // Kept up to date inside the loop, so of several configurations with one id only the first
    // that has a key is imported.
    Ids served = collect_served_ids(profiles);
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        if (get_json_str(config, "mediaKind") == "video" || is_excluded_catalog_model(config)
            || served.contains(id))
            continue;
        const LegacyEndpoint endpoint = build_legacy_connection_fields(config, provider_settings);
        if (endpoint.api_key.empty()) continue;

        // URL, key and authentication mode must all agree. Only an explicit `false` disables a
        // profile; one without the member `enabled` can be reused.
        auto profile = std::ranges::find_if(profiles, [&](const Json& known) {
            return get_json_member(known, "enabled") != false
                && trim_end(get_json_str(known, "baseUrl"), '/') == endpoint.base_url
                && get_json_str(known, "apiKey") == endpoint.api_key
                && get_json_str(known, "authMode") == endpoint.auth_mode;
        });
        if (profile == profiles.end()) {
            profiles.push_back(make_profile(profiles, endpoint));
            // Appending may move the array's storage, which makes the old iterator useless, so it
            // is taken anew.
            profile = profiles.end() - 1;
        }
        (*profile)["modelIds"].push_back(id);
        served.insert(id);
    }
}

/// Which ids of older configurations a profile may list.
struct LivingIds {
    // Images that the catalog rules out. An id can be in both sets; this one is asked first and
    // wins.
    Ids excluded;
    // Ids that stay without any profile having to vouch for them.
    Ids kept;

    bool is_excluded(const std::string& id) const
    {
        return is_hidden_image_version_id(id) || excluded.contains(id);
    }
};

// Compares upstream names rather than ids, because an older configuration may carry an id that
// differs from the catalog's.
bool is_in_catalog(const Json& config)
{
    const std::string upstream = legacy_upstream_id(config);
    for (const char* versions : {"imageVersions", "legacyImageVersions"}) {
        for (const Json& version : get_json_array(builtin_catalog(), versions)) {
            if (equal_ignoring_ascii_case(get_json_str(version, "upstreamModelId"), upstream)) return true;
        }
    }
    return false;
}

/// Relay pools once collected every image model that a provider named.
LivingIds classify_ids(const Json& configs)
{
    LivingIds ids;
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        const bool is_image = get_json_str(config, "mediaKind") == "image";
        if (is_image && is_excluded_catalog_model(config)) ids.excluded.insert(id);
        // Anything that is not an image is kept untested. An image that is neither a tool nor in
        // the catalog lands in neither set, and then depends on a profile's
        // `discoveredImageModelIds`.
        if (!is_image || is_legacy_image_tool(config) || is_in_catalog(config)) ids.kept.insert(id);
    }
    return ids;
}

/// True when the profile calls the model by the name of a hidden version.
bool has_hidden_upstream(const Json& profile, const std::string& id)
{
    // An upstream name can stand in two places, as a single text in `modelUpstreamIds` or in a
    // list of bindings. One hidden name among several bindings is enough.
    const Json& bindings = get_json_array(get_json_object(profile, "modelBindings"), id);
    return is_hidden_image_version_id(get_json_str(get_json_object(profile, "modelUpstreamIds"), id))
        || std::ranges::any_of(bindings, [](const Json& binding) {
               return is_hidden_image_version_id(get_json_str(binding, "upstreamModelId"));
           });
}

/// Leaves the models that live on, and those that the provider's own list names.
void purge_profile(Json& profile, const LivingIds& ids)
{
    // The elements of `modelIds` are being moved while the test runs, so the test may read other
    // members of the profile but not this list.
    std::erase_if(profile["modelIds"].get_ref<Json::array_t&>(), [&](const Json& element) {
        if (!element.is_string()) return true;
        const std::string& id = element.get_ref<const std::string&>();
        // An excluded id goes even if the provider's list names it; that list only rescues ids
        // that are in neither set.
        return ids.is_excluded(id) || has_hidden_upstream(profile, id)
            || (!ids.kept.contains(id)
                && !is_json_value_in_list(id, get_json_array(profile, "discoveredImageModelIds")));
    });
}

/// Some model families have a name of their own in the catalog.
void apply_catalog_label(Json& config)
{
    const std::string upstream = legacy_upstream_id(config);
    for (const Json& version : get_json_array(builtin_catalog(), "imageVersions")) {
        const std::string& family = get_json_str(version, "family");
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
    prepared.all_profiles = read_profiles(pool);
    if (!get_json_flag(pool, "legacyImported"))
        import_configs(prepared.all_profiles, configs, provider_settings);
    // Copied before the purge, so that `all_profiles` keeps the full lists, imported models
    // included.
    prepared.profiles = prepared.all_profiles;

    const LivingIds ids = classify_ids(configs);
    for (Json& profile : prepared.profiles) purge_profile(profile, ids);

    // Has to be collected after the purge, otherwise ids that were just removed would still count
    // as served.
    const Ids served = collect_served_ids(prepared.profiles);
    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        if (ids.is_excluded(id) || is_excluded_catalog_model(config)) continue;
        // An image outside the catalog gets past this line only if a purged profile still lists
        // it.
        if (!ids.kept.contains(id) && !served.contains(id)) continue;
        prepared.configs.push_back(config);
        // Works on the copy just appended, which leaves the document as it was.
        apply_catalog_label(prepared.configs.back());
    }
    return prepared;
}
