#pragma once

#include <string>
#include <vector>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// POST /api/admin/v2/connections/{id}/test: one call to the gateway. The answer is a verdict with status
/// 200 whatever the gateway does.
http::Response test_connection(AppState& state, const http::Request& request);

/// POST /api/admin/v2/connections/{id}/models
http::Response list_connection_models(AppState& state, const http::Request& request);

/// The ids of the models that a connection's gateway offers, at most 2,000. Throws ApiError 400 with the text
/// for the user. Waits for the network, up to 15 s.
std::vector<std::string> fetch_connection_models(const Json& connection);
