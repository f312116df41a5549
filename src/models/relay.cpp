#include "models/relay.h"

#include "base/json.h"
#include "base/resources.h"

const RelayProvider& relay_provider()
{
    static const RelayProvider provider = [] {
        const Json relay = parse_json(resource_text("models/relay.json"));
        return RelayProvider{relay.at("mainEndpoint"), relay.at("regionalEndpoint"), relay.at("keyPrefix"),
            relay.at("tokenPrefix"), relay.at("reservedKeyWords")};
    }();
    return provider;
}
