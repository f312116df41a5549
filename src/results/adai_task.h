#pragma once

#include <string>

#include "base/json.h"
#include "providers/route.h"
#include "store/state.h"

/// Looks a task up in ADAI's task lists, since it has no request for a single one. Gives a reply like those
/// of other providers: {"state": "completed", "data": [{"url"}, …]}, "failed" with a "message", or "running",
/// also for a task that the lists do not hold. Throws ApiError when they cannot be read.
Json find_adai_task(const AppState& state, const UpstreamRoute& route, const std::string& task_id);
