#pragma once

#include <functional>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Lets only the program's own page through: host, origin, fetch site and session token must fit, else
/// the answer is 403 and `next` does not run. Counts the request in AppState::active_requests while
/// `next` works, and adds the session cookie and the security headers to its answer.
http::Response guard_local_request(
    AppState& state, http::Request& request, const std::function<http::Response(http::Request&)>& next);
