#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Enlarging a picture on a canvas with the out-painting service. The record in the canvas's folder
/// "outpaint" is there before the order, which is sent once; what becomes of it is asked for here alone.

/// {"requestId", "sourceItemId", "offsets", "modelId"}: orders the enlarged picture. The same request again
/// answers its record.
http::Response handle_outpaint_submit(AppState& state, const http::Request& request);

/// With `requestId`: what has become of it; a finished result is placed on the canvas. Without: all whose
/// result is not there yet.
http::Response handle_outpaint_status(AppState& state, const http::Request& request);
