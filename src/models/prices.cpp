/*
 * Takes the route's price if it is a number, else the model's own, and lets only finite values
 * from zero up through.
 */
#include "models/prices.h"

#include <cmath>

Json lookup_image_price(const Json& model_view, const Json& route_prices, std::string_view resolution)
{
    const Json* price = &get_json_member(route_prices, resolution);
    if (!price->is_number()) {
        const Json& own_prices = get_json_member(get_json_member(model_view, "extra"), "imagePricesYuan");
        price = &get_json_member(own_prices, resolution);
    }
    if (!price->is_number()) return nullptr;
    const double value = price->get<double>();
    // A negative route price gives null; the model's own price is not tried then.
    return std::isfinite(value) && value >= 0 ? Json(value) : Json(nullptr);
}
