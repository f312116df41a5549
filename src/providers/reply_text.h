#pragma once

#include <string>

#include "base/json.h"

/// What a language model has said, in whichever form its service answers: the Responses API, chat completions
/// or a stream of events. Without white space at both ends; empty when the answer holds no text.
std::string extract_model_reply_text(const Json& answer);
