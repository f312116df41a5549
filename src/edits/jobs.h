#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// An edit of a picture on a canvas is reserved before anything is ordered for it. What becomes of it then
/// stands in edits/complete.h.

/// Checks an edit against the canvas and the model, and stores its record. The same request id again answers
/// the record that is there.
http::Response handle_create_canvas_job(AppState& state, const http::Request& request);

/// The edits of a canvas that have not ended.
http::Response handle_list_canvas_jobs(AppState& state, const http::Request& request);
