#pragma once

#include <chrono>
#include <functional>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// A browser opens six connections to one host, and an order holds its own until the provider has answered:
/// six of them would stop all saving. A call with the header "Prefer: respond-async" (RFC 7240) therefore
/// keeps its connection only for a moment. Then it is answered with 202 and an address, its handler goes on,
/// and the address gives the answer as soon as it is there. With "wait=0" as well that moment is as short as
/// can be. Whoever doesn't send the header waits as always.

using AnswerRequest = std::function<http::Response(http::Request&)>;

/// What `answer` says, if it says it within `patience` after the whole body has arrived; else 202. Such a
/// call counts as an active request until it ends, and its client as gone when nobody has asked for this
/// answer for a while. `answer` is also called on another thread and must live as long as state.background
/// works.
http::Response answer_in_time(AppState& state, http::Request& request, const AnswerRequest& answer,
    std::chrono::milliseconds patience = std::chrono::seconds(2),
    std::chrono::milliseconds forgotten_after = std::chrono::minutes(3));

/// The answer to an earlier call. While it is not there yet: 202 with the header "preference-applied".
http::Response get_later_answer(AppState& state, const http::Request& request);

/// Says that nobody waits for the answer any more: from then on the client of that call is gone.
http::Response forget_later_answer(AppState& state, const http::Request& request);
