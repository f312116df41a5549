#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// GET /api/desktop/stats: one of three views of the last 7, 14 or 30 days.
http::Response get_usage_stats(AppState& state, const http::Request& request);
