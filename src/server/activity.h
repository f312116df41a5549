#pragma once

#include "base/json.h"
#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// {"activeRequests", "pendingJobs"}: requests under way and unfinished work on disk. Takes the data
/// lock. Throws InternalError when a folder or a record cannot be read.
Json scan_activity(AppState& state);

http::Response get_activity(AppState& state, const http::Request& request);
