#pragma once

#include <string_view>

#include "base/json.h"
#include "http/headers.h"

/// The headers that carry a key to an outside service. `connection` gives "authMode" ("bearer" when it is
/// missing), "authHeaderName" and "authHeaderPrefix"; some protocols have a header of their own. Throws
/// CodedApiError 400 for an unknown mode and for a key, name or prefix that cannot stand in a header.
http::Headers build_auth_headers(const Json& connection, std::string_view key, std::string_view protocol);
