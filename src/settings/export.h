#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// GET /api/admin/config-transfer: all connections with their keys in plain text, models and routes.
/// "leftOut" names the connections without a usable address, which are missing.
http::Response export_api_settings(AppState& state, const http::Request& request);
