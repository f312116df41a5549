#pragma once

#include <string_view>

#include "base/json.h"

/// The price of one image in yuan at a resolution such as "2K": from the route's prices, else from
/// `imagePricesYuan` in the `extra` of the model view. A decimal number, or null when there is none.
Json lookup_image_price(const Json& model_view, const Json& route_prices, std::string_view resolution);
