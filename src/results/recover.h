#pragma once

#include "base/json.h"
#include "http/response.h"
#include "store/state.h"

/// Finishes a generation from its journal: asks the provider for its open tasks, fetches what it delivered
/// and saves it into the history. Never orders anything. One caller at a time for each journal. Returns the
/// answer's body, whose `state` is "pending" or "completed". Throws CodedApiError.
Json recover_generation(AppState& state, Json journal);

/// Status 202 for a body whose `state` is "pending", else 200.
http::Response json_response_202_if_pending(const Json& body);
