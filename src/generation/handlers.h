#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The handlers behind generation_routes().

http::Response handle_generate(AppState& state, const http::Request& request);
http::Response handle_generate_stop(AppState& state, const http::Request& request);
http::Response handle_generate_progress(AppState& state, const http::Request& request);
http::Response handle_generate_recover(AppState& state, const http::Request& request);
http::Response handle_regenerate_status(AppState& state, const http::Request& request);
http::Response handle_regenerate_submit(AppState& state, const http::Request& request);
http::Response handle_pending_downloads_list(AppState& state, const http::Request& request);
http::Response handle_canvas_pending_downloads(AppState& state, const http::Request& request);
http::Response handle_pending_downloads_retry(AppState& state, const http::Request& request);
http::Response handle_dataflow_results(AppState& state, const http::Request& request);
http::Response handle_job_diagnostics(AppState& state, const http::Request& request);
http::Response handle_job_diagnostic_image(AppState& state, const http::Request& request);
