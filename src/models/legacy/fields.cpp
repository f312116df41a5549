/*
 * Reads single records of the older settings and fills their gaps. An endpoint is settled in the
 * order address, key, authentication mode, because the choice of the key depends on the resulting
 * address. A model's bindings are gathered from the profiles, whether these hold a list of
 * bindings or separate tables by model id, and put into one order.
 */
#include "models/legacy/fields.h"

#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/legacy/configs.h"

namespace {

constexpr std::string_view providers_without_default_address[] = {"dashscope", "volcengine", "fal"};
// One provider more than in the list above: "metaso-minimax" takes the global address but not the
// global key.
constexpr std::string_view providers_without_default_key[]
    = {"dashscope", "volcengine", "fal", "metaso-minimax"};

/// Empty unless the member is a plain http or https address.
std::string address_member(const Json& value, std::string_view key)
{
    const std::string address = get_trimmed_str(value, key);
    // Without the slash an address written with "/" at its end still equals the default in the
    // comparison that decides about the key.
    return is_plain_http_url(address) ? std::string(trim_end(address, '/')) : std::string();
}

}

std::string legacy_upstream_id(const Json& config)
{
    const std::string upstream = get_trimmed_str(config, "upstreamModelId");
    return upstream.empty() ? get_trimmed_str(config, "id") : upstream;
}

LegacyEndpoint build_legacy_connection_fields(const Json& config, const Json& provider_settings)
{
    const Json& catalog = builtin_catalog();
    const Json& provider_defaults = get_json_object(catalog, "providerDefaults");
    std::string provider
        = get_json_str(get_json_object(catalog, "providerIds"), get_json_str(config, "protocol"));
    if (provider.empty()) provider = "pelliron";
    const Json& defaults = get_json_object(provider_defaults, provider);

    std::string default_address;
    if (!std::ranges::count(providers_without_default_address, provider))
        default_address = address_member(provider_settings, "defaultBaseUrl");
    if (default_address.empty()) default_address = address_member(defaults, "baseUrl");

    LegacyEndpoint endpoint;
    endpoint.base_url = address_member(config, "baseUrl");
    if (endpoint.base_url.empty()) endpoint.base_url = default_address;

    endpoint.api_key = get_trimmed_str(config, "apiKey");
    // The resulting addresses are compared, so a record that spells out the default address gets
    // the global key too. With any other address the key stays empty.
    if (endpoint.api_key.empty() && endpoint.base_url == default_address
        && !std::ranges::count(providers_without_default_key, provider))
        endpoint.api_key = get_trimmed_str(provider_settings, "defaultApiKey");

    endpoint.auth_mode = get_trimmed_str(config, "authMode");
    if (endpoint.auth_mode.empty())
        endpoint.auth_mode = get_trimmed_str(provider_settings, "defaultAuthMode");
    // An unknown mode in the record is not replaced by the global one; it goes straight to the
    // catalog's mode for the provider.
    if (!std::ranges::count(legacy_auth_modes, endpoint.auth_mode))
        endpoint.auth_mode = get_trimmed_str(defaults, "authMode");
    return endpoint;
}

std::string relay_profile_station_id(const Json& profile)
{
    const std::string station = get_trimmed_str(profile, "stationId");
    return station.empty() ? get_json_str(profile, "id") : station;
}

std::vector<LegacyBinding> collect_model_profile_views(const Json& profiles, const std::string& model_id)
{
    std::vector<LegacyBinding> views;
    std::int64_t position = -1;
    for (const Json& profile : profiles) {
        ++position;
        if (!is_json_value_in_list(model_id, get_json_array(profile, "modelIds"))) continue;
        const std::string profile_id = get_trimmed_str(profile, "id");
        const auto of_model = [&](const char* table) -> const Json& {
            return get_json_member(get_json_member(profile, table), model_id);
        };
        const auto add = [&](const Json& priority, const Json& upstream, const Json& protocol,
                             const Json& sizes) {
            // The profile's position stands in for a missing priority: 5, none and none at
            // positions 0, 1 and 2 become 5, 1 and 2, which puts the second profile first.
            views.push_back({as_signed(priority).value_or(position), profile_id, get_trimmed_str(upstream),
                get_trimmed_str(protocol), sizes.is_array() ? sizes : Json(nullptr)});
        };

        const Json& bindings = of_model("modelBindings");
        // Without a list the tables give one binding; an empty list gives none, and the tables are
        // not asked.
        if (!bindings.is_array()) {
            add(of_model("modelPriorities"), of_model("modelUpstreamIds"), of_model("modelProtocols"),
                of_model("modelResolutions"));
            continue;
        }
        for (const Json& binding : bindings) {
            add(get_json_member(binding, "priority"), get_json_member(binding, "upstreamModelId"),
                get_json_member(binding, "protocol"), get_json_member(binding, "resolutions"));
        }
    }
    // Stable, so equal priorities keep the order of the profiles and of the bindings within them.
    std::ranges::stable_sort(views, {}, &LegacyBinding::priority);
    return views;
}
