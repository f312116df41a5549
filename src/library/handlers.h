#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind library_routes().

http::Response get_library_config(AppState& state, const http::Request& request);
http::Response put_library_config(AppState& state, const http::Request& request);
http::Response list_library_items(AppState& state, const http::Request& request);
http::Response run_batch_action(AppState& state, const http::Request& request);
http::Response edit_item_metadata(AppState& state, const http::Request& request);
http::Response preview_template_item(AppState& state, const http::Request& request);
http::Response serve_library_asset(AppState& state, const http::Request& request);
http::Response publish_shared_item(AppState& state, const http::Request& request);
http::Response import_shared_item(AppState& state, const http::Request& request);
