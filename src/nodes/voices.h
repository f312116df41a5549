#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// {"voices": [{"id", "name", "type": "system" or "custom"}]}: those that the speech service offers.
http::Response handle_voice_list(AppState& state, const http::Request& request);

/// Makes a voice from a sample. The form has `file`, `voiceId` and perhaps `modelId`; the answer is
/// {"voiceId"}.
http::Response handle_voice_clone(AppState& state, const http::Request& request);
