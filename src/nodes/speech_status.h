#pragma once

#include <string_view>

#include "base/json.h"
#include "providers/route.h"

/// The speech service answers with HTTP status 200 even when it refuses; what counts is
/// `base_resp.status_code`. Throws ApiError unless that is 0. A refusal has the given code; where that is
/// one, a failure that may be paid has `upstream_uncertain`.
void check_speech_service_status(
    const UpstreamRoute& route, const Json& reply, std::string_view refusal_code = {});
