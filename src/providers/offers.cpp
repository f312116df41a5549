#include "providers/offers.h"

#include <algorithm>

#include "base/error.h"
#include "models/entries.h"
#include "models/prices.h"
#include "providers/families.h"
#include "providers/protocols.h"
#include "providers/video.h"

namespace {

void fit_resolutions(Json& entry, const UpstreamRoute& route, const ModelFamily& family)
{
    Json made = Json::array(), prices = Json::object();
    for (const Json& member : entry["resolutions"]) {
        const std::string resolution(family.nearest_resolution(get_trimmed_str(member)));
        if (is_json_value_in_list(resolution, made)) continue;
        made.push_back(resolution);
        Json price = find_picture_price(route, resolution);
        if (!price.is_null()) prices[resolution] = std::move(price);
    }
    if (!made.empty()) entry["defaultResolution"] = made[0];
    entry["resolutions"] = std::move(made);
    entry["imagePricesYuan"] = std::move(prices);
}

Json name_shapes(std::span<const OutputSize> made)
{
    Json shapes = Json::array();
    for (const auto& [width, height] : made)
        shapes.push_back(std::to_string(width) + ":" + std::to_string(height));
    return shapes;
}

/// Null for a family that makes any shape.
Json list_shapes(const ModelFamily& family)
{
    if (family.range.max_pixels > 0) return nullptr;
    const std::span<const OutputSize> made = family.shapes.empty() ? family.sizes : family.shapes;
    if (made.empty() && family.is_told_size) return nullptr;
    return name_shapes(made);
}

void fit_picture_offer(Json& entry, const UpstreamRoute& route)
{
    // It takes all orders in a way of its own, without masks, whatever the settings say (providers/makers.h).
    if (route.protocol == "apimart-v1-async-image") entry["providerProtocol"] = route.protocol;
    // Cards have no margins for it, which only the canvas's own expansion gives.
    if (find_provider_protocol(route.protocol).adds_margins) entry["refusal"] = "请使用画布扩图操作";
    const ModelFamily& family = find_model_family(route);
    if (family.protocols.empty()) return;
    fit_resolutions(entry, route, family);
    Json shapes = list_shapes(family);
    if (!shapes.is_null()) entry["shapes"] = std::move(shapes);
    entry["pictures"] = {{"least", family.least_pictures}, {"most", family.most_pictures}};
    if (!family.edits_at_4k) entry["editsAt4K"] = false;
}

}

Json find_picture_price(const UpstreamRoute& route, std::string_view resolution)
{
    const Json& prices = get_json_member(route.extra, "routeImagePricesYuan");
    Json price = lookup_image_price(route.extra, prices, resolution);
    const ModelFamily& family = find_model_family(route);
    for (const Json& member : get_json_array(route.extra, "resolutions")) {
        if (!price.is_null()) break;
        const std::string listed = get_trimmed_str(member);
        if (family.nearest_resolution(listed) == resolution)
            price = lookup_image_price(route.extra, prices, listed);
    }
    return price;
}

void fit_offer(Json& entry, const EffectiveSettings& settings)
{
    try {
        const auto routes = resolve_upstream_routes(settings, get_json_str(entry, "id"));
        const UpstreamRoute& route = routes.front();
        if (get_json_str(entry, "mediaKind") != "video") return fit_picture_offer(entry, route);
        const auto [least, most, references] = count_film_pictures(route);
        entry["pictures"] = {{"least", least}, {"most", most}, {"references", references}};
        entry["shapes"] = name_shapes(list_film_shapes(route));
        if (std::ranges::all_of(routes, find_film_refusal)) entry["refusal"] = find_film_refusal(route);
        if (const char* const mode = find_last_frame_mode(route)) entry["lastFrameMode"] = mode;
    } catch (const InternalError&) {
        // An order will say why the model cannot be reached.
    }
}

Json list_offered_models(const EffectiveSettings& settings)
{
    Json entries = list_effective_models(settings);
    for (Json& entry : entries) fit_offer(entry, settings);
    return entries;
}
