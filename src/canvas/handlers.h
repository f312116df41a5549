#pragma once

#include <string_view>

#include "base/json.h"
#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind canvas_routes().

http::Response list_canvases(AppState& state, const http::Request& request);
http::Response create_canvas(AppState& state, const http::Request& request);
http::Response list_published_canvases(AppState& state, const http::Request& request);
http::Response get_canvas(AppState& state, const http::Request& request);
http::Response patch_canvas(AppState& state, const http::Request& request);
http::Response set_canvas_favorite(AppState& state, const http::Request& request);
http::Response delete_canvas(AppState& state, const http::Request& request);
http::Response restore_canvas(AppState& state, const http::Request& request);
http::Response publish_canvas(AppState& state, const http::Request& request);
http::Response upload_canvas_asset(AppState& state, const http::Request& request);
http::Response import_legacy_work(AppState& state, const http::Request& request);
http::Response get_canvas_asset(AppState& state, const http::Request& request);
http::Response get_work_file(AppState& state, const http::Request& request);
