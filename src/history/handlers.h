/*
 * Declares the handlers that list, read, change, delete and restore history entries, each turning
 * the application state and one request into a complete response.
 */
#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind history_routes().

http::Response list_history(AppState& state, const http::Request& request);
http::Response get_history_entry(AppState& state, const http::Request& request);
http::Response update_history_entry(AppState& state, const http::Request& request);
http::Response delete_history_entry(AppState& state, const http::Request& request);
http::Response restore_history_entry(AppState& state, const http::Request& request);
