#pragma once

#include <functional>
#include <string>

#include "base/json.h"
#include "providers/route.h"
#include "store/state.h"

/// The route with an access token in place of its key. A token is asked for once and kept until shortly
/// before it expires. Throws ApiError; nothing has been ordered then.
UpstreamRoute login_adai(const AppState& state, const UpstreamRoute& route);

/// Works with such a route. A token that the provider refuses is forgotten: the next call signs in anew.
Json with_adai_token(const AppState& state, const UpstreamRoute& route,
    const std::function<Json(const UpstreamRoute& signed_in)>& work);

bool is_adai_success(const Json& reply);

/// The provider's text, without the keys of the route.
std::string adai_error_message(const Json& reply, const UpstreamRoute& route);
