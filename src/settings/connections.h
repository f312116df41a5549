#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// POST /api/admin/v2/connections
http::Response create_connection(AppState& state, const http::Request& request);

/// PATCH /api/admin/v2/connections/{id}
http::Response update_connection(AppState& state, const http::Request& request);

/// PUT /api/admin/v2/connections/order
http::Response reorder_connections(AppState& state, const http::Request& request);

/// DELETE /api/admin/v2/connections/{id}: its routes go with it, and models that have none left are
/// switched off.
http::Response delete_connection(AppState& state, const http::Request& request);
