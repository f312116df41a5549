#include "models/relay.h"

#include "base/json.h"
#include "base/resources.h"

const RelayProvider& relay_provider()
{
    static const RelayProvider provider = [] {
        const Json facts = parse_json(resource_text("models/relay.json"));
        return RelayProvider{get_json_str(facts, "mainEndpoint"), get_json_str(facts, "regionalEndpoint"),
            get_json_str(facts, "keyPrefix"), get_json_str(facts, "tokenPrefix")};
    }();
    return provider;
}
