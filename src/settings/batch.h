#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// POST /api/admin/v2/models/batch-bind: one connection for many models. Several such bindings come as the
/// list "bindings" and are saved together, or none of them.
http::Response batch_bind_models(AppState& state, const http::Request& request);

/// POST /api/admin/v2/models/batch-prices: the image prices of many routes.
http::Response batch_set_prices(AppState& state, const http::Request& request);
