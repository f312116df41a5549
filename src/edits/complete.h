#pragma once

#include "base/json.h"
#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// What becomes of a reserved edit. The page orders its generation itself and reports on it; after a restart
/// the program finishes the edit from the generation's journal.

/// Takes the page's report: "running", "failed" with a message, or "complete" with the id of a generation.
http::Response handle_report_canvas_job(AppState& state, const http::Request& request);

/// The state of an edit. Never orders anything.
http::Response handle_get_canvas_job(AppState& state, const http::Request& request);
