#pragma once

#include "image/decode.h"
#include "order_fields.h"

/// What sizes that are ordered and pictures that are given have in common: `pixels`, `sides`, `shape`. Throws
/// Fault.
void check_proportions(const OrderField& field, ImageSize size, const Json& rule);

/// Whether a picture may be given under that path. The other fields and their rules tell the first picture,
/// whose size a mask must have. Throws Fault.
void check_picture(const OrderField& field, const Json& rule, const OrderFields& fields, const Json& rules);
