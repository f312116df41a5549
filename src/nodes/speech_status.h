#pragma once

#include <string_view>

#include "base/json.h"

/// The speech service answers with HTTP status 200 even when it refuses; what counts is
/// `base_resp.status_code`. Throws ApiError unless that is 0; a refusal has the given code.
void check_speech_service_status(const Json& reply, std::string_view refusal_code = {});
