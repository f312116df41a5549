#pragma once

#include <vector>

#include "base/json.h"

/// The relay pool of the older settings (profiles, each with one key at one station and the models it
/// serves), made ready to be turned into connections and routes.
struct PreparedRelayPool {
    /// Every profile, with the configurations that had an endpoint of their own among them.
    Json all_profiles;
    /// The same profiles, listing only models that live on.
    Json profiles;
    /// The older configurations that become models, in their order.
    std::vector<Json> configs;
};

/// `document` has current model ids. Nothing in it is changed.
PreparedRelayPool prepare_relay_pool(const Json& document);
