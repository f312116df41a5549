#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind generation_routes().

http::Response handle_generate(AppState& state, const http::Request& request);
http::Response handle_generate_progress(AppState& state, const http::Request& request);
