#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// What the upgrade reads from single records of the older model settings.

/// What the provider calls the model: its upstream id, else its id.
std::string legacy_upstream_id(const Json& config);

/// Where calls go and how they authenticate.
struct LegacyEndpoint {
    std::string base_url; // without "/" at its end
    std::string api_key; // may be empty
    std::string auth_mode;
};

/// The endpoint of an older model configuration: a plain http or https address, the key and the mode,
/// filled from `globalProviderSettings` and from the catalog's defaults for the provider. The global key
/// goes to nobody but the default address.
LegacyEndpoint build_legacy_connection_fields(const Json& config, const Json& provider_settings);

/// What profiles of one station have in common.
std::string relay_profile_station_id(const Json& profile);

/// One way in which a relay profile serves a model. Texts are trimmed, and empty where the model's own
/// value counts.
struct LegacyBinding {
    std::int64_t priority;
    std::string profile_id;
    std::string upstream_model_id;
    std::string protocol;
    Json resolutions; // an array, or null
};

/// The bindings of a model over all profiles, the preferred one first.
std::vector<LegacyBinding> collect_model_profile_views(const Json& profiles, const std::string& model_id);
