#pragma once

#include <chrono>
#include <string>

#include "base/json.h"
#include "store/state.h"

/// A call to a language model that has been answered.
struct ModelCall {
    std::string upstream_model_id;
    bool hosted = false; // paid through the hosted account
    std::chrono::milliseconds duration{0}; // up to the arrival of the answer
};

/// Keeps what the call has used, for the statistics: "token-usage/{day}/{id}.json", where the day in UTC+8 is
/// that of the call's start. The canvas gives the user. An answer that reports no usage leaves no record
/// unless the hosted account pays. Takes the data lock. Throws InternalError.
void record_token_usage(AppState& state, const Json& canvas, const ModelCall& call, const Json& answer);
