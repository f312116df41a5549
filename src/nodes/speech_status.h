#pragma once

#include <string_view>

#include "base/json.h"
#include "providers/route.h"

/// The speech service answers with HTTP status 200 even when it refuses; what counts is
/// `base_resp.status_code`. Throws ApiError unless that is 0: a refusal has the given code, and an
/// UnclearFailure may be paid. The service's own words stand in both.
void check_speech_service_status(
    const Json& reply, const UpstreamRoute& route, std::string_view refusal_code = {});
