#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// A relay that runs new-api: the models of many makers at one address, with one key. It has the paths of
/// new-api and no others, and hands on to each maker what new-api hands on. It answers in the place of all
/// services where this host is asked.
inline constexpr const char* relay_host = "relay.localhost";

/// Whether a request, which describe_request gives, goes to the relay.
bool is_for_relay(const Json& request);

http::Response answer_as_relay(
    AppState& state, const Json& request, const http::Headers& headers, std::string body);
