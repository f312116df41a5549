#pragma once

#include <string>

#include "base/json.h"

/// How language models answer, in whichever form their service does: the Responses API, chat completions or a
/// stream of events.

/// What the model has said, without the thoughts that some write before it and without white space at both
/// ends. Empty when the answer holds no text, or nothing but thoughts.
std::string extract_model_reply_text(const Json& answer);

/// The words with which the model has refused; empty when it has not.
std::string extract_model_refusal(const Json& answer);

/// Whether the answer says of itself that it ended before the last word, or is a stream without its end.
/// `has_end_mark` tells that "[DONE]" stood below the events.
bool is_model_reply_cut_off(const Json& answer, bool has_end_mark);
