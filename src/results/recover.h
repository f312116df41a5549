#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"
#include "http/response.h"
#include "store/state.h"

namespace error_code {
/// Of a request that was never noted, and so never sent: it cost nothing.
inline constexpr std::string_view never_ordered = "NEVER_ORDERED";
}

/// The journal of a request, or one made from its entry in the task list of older versions; nothing when
/// the request is unknown. Throws InternalError.
std::optional<Json> find_recovery_journal(
    AppState& state, std::string_view user_id, std::string_view request_id);

/// Finishes a generation from its journal: asks the provider for its open tasks, fetches what it delivered
/// and saves it into the history. Never orders anything. One caller at a time for each journal. Returns the
/// answer's body, whose `state` is "pending" or "completed". Throws InternalError. `journal` needs no more
/// than `key`, `userId` and `requestId` when there is a file.
Json recover_generation(AppState& state, Json journal);

/// The body that answers whoever asks for a request that is still being ordered, or for one that has brought
/// nothing yet: `state` is "pending". `journal` needs no more than its `requestId`.
Json nothing_delivered_answer(const Json& journal);

/// Status 202 for a body whose `state` is "pending", else 200.
http::Response json_response_202_if_pending(const Json& body);
