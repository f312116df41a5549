#pragma once

#include <string_view>

#include "base/json.h"

/// The answer of a model in workflow mode: what it says, asks, and wants to do on the canvas. The page
/// carries it out; here only its form is judged.

/// The checked plan with all its lists, also those that the model left out, from whatever stands around it.
/// `dataflow` is that of the canvas. Throws ApiError 502 for every text that holds no such plan.
Json parse_workflow_reply(std::string_view text, const Json& dataflow);
