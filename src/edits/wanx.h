#pragma once

#include "base/json.h"
#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Edits that the program itself runs on a mask service: it sends what surrounds the selection, and puts the
/// answer back into the source. An edit is sent at most once, whatever becomes of the order.

/// Sends the edit, or asks for it when it was sent before.
http::Response handle_wanx_submit(AppState& state, const http::Request& request);

http::Response handle_wanx_status(AppState& state, const http::Request& request);

/// Asks for the edit and places its result. Never sends it. Returns the body that answers for it. Throws
/// ApiError when the service cannot be asked now.
Json query_wanx_job(AppState& state, const Json& job);
