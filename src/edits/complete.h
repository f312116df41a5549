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

/// The body that answers for an edit: {"job"}, and "canvas" once it is completed.
Json describe_canvas_job(AppState& state, const Json& job);

/// Places the picture that the edit's `resultAssetId` names on the canvas, then completes the edit, with
/// further `changes` of its record. Everything before has been stored, so this can be called again after each
/// failure, such as a full canvas. Takes the data lock. Returns the body that answers for the edit.
Json place_edit_result(AppState& state, const Json& job, Json changes = Json::object());
