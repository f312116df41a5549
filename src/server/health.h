#pragma once

#include <string_view>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// The kind of server, as told by the health answer and by the ready file.
inline constexpr std::string_view server_runtime = "native";

http::Response get_health(AppState& state, const http::Request& request);
