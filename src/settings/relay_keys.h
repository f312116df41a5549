#pragma once

#include "http/request.h"
#include "http/response.h"
#include "models/relay.h"
#include "store/state.h"

/// POST /api/admin/v2/providers/suxi: makes a connection of every pasted key that lists models. Each key has
/// its own result.
http::Response quick_add_relay_keys(AppState& state, const http::Request& request);

/// The same for the keys of any relay.
http::Response add_relay_keys(AppState& state, const http::Request& request, const RelayProvider& relay);
