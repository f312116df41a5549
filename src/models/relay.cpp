#include "models/relay.h"

#include "models/catalog.h"

const RelayProvider& relay_provider()
{
    // Until the relay's real regional address is set here, no key can reach a stranger.
    static const RelayProvider provider{
        get_json_str(
            get_json_object(get_json_object(builtin_catalog(), "providerDefaults"), "suxi"), "baseUrl"),
        "https://us.suxi.invalid", "sk-", "nap_"};
    return provider;
}
