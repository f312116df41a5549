#pragma once

#include "base/json.h"

/// The price of one result of a generation in yuan, with a fraction; null when its journal has no usable one.
Json read_unit_price(const Json& journal);

/// What all results of the journal cost together, whether they have arrived or not; null without a price.
Json estimate_cost(const Json& journal);
