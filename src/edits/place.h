#pragma once

#include <string>

#include "base/json.h"
#include "image/decode.h"
#include "store/state.h"

/// Puts the result of an edit onto its canvas: as a new layer to the right of the one it was made from, past
/// the visible layers there, and selected. `job` has the keys of a picture edit's record; its `source` is
/// that layer as it was, and comes back hidden when it is gone. The layer's id is the job's `requestId`: when
/// it is there already, nothing changes. Takes the data lock. Returns the canvas. Throws ApiError, 400 for a
/// canvas that is full; nothing is written then.
SharedJson place_result(AppState& state, const Json& job, const std::string& asset_id, const ImageSize& size);

/// The body that answers for an edit: {"job"}, and "canvas" once it is completed.
Json describe_canvas_job(AppState& state, const Json& job);

/// Places the picture that the edit's `resultAssetId` names on the canvas, then completes the edit, with
/// further `changes` of its record. Everything before has been stored, so this can be called again after each
/// failure, such as a full canvas. Takes the data lock. Returns the body that answers for the edit.
Json place_edit_result(AppState& state, const Json& job, Json changes = Json::object());
