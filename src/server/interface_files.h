#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Answers whatever no route claims: the files of the page, the page itself for every address that
/// names no file, and 404 for an unknown address below /api/. In development mode page requests go to
/// the server that LUMETRA_VITE_ORIGIN names.
http::Response serve_web_ui(AppState& state, const http::Request& request);
