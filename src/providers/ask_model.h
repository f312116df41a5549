#pragma once

#include <chrono>
#include <string>

#include "base/json.h"
#include "providers/json_body.h"
#include "providers/route.h"
#include "store/state.h"

/// Sends an order to a language model over the Responses API and returns its answer, see
/// extract_model_reply_text. What it has used is recorded first, as begun at `started`, for the owner of the
/// canvas. Takes the data lock. Throws InternalError, also when the usage cannot be recorded.
Json ask_model(AppState& state, const Json& canvas, const UpstreamRoute& route, JsonBody order,
    std::chrono::steady_clock::time_point started);

/// A picture file as a part of a message in `order`.
Json make_picture_part(JsonBody& order, std::string picture);
