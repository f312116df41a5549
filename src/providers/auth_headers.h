#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "http/headers.h"

/// The header of a connection whose "authMode" is "custom-header".
struct CustomAuthHeader {
    std::string name; // in lower case
    std::string prefix; // may be empty
};

/// Reads "authHeaderName" and "authHeaderPrefix". Throws ApiError 400 when they cannot be used.
CustomAuthHeader validate_custom_auth_header(const Json& connection);

/// The headers that carry a key to the outside service at `base`. `connection` gives "authMode" ("bearer"
/// when it is missing), "authHeaderName" and "authHeaderPrefix"; some protocols have a header of their own.
/// Throws ApiError 400 for an unknown mode and for a key, name or prefix that cannot stand in a header.
http::Headers build_auth_headers(
    const Json& connection, std::string_view key, std::string_view protocol, std::string_view base);

/// Whether the address is that of the protocol's own provider, which takes the key in one header only.
bool is_at_own_provider(std::string_view protocol, std::string_view base);
