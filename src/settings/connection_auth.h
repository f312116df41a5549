#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// Where a connection leads and how it proves who calls.

/// The "baseUrl" of a record without white space around it, stripped as orders do (strip_api_address); empty
/// unless it is a plain http or https address.
std::string read_base_url(const Json& record);

/// True for an address that was typed where the key belongs.
bool is_address_as_key(std::string_view key);

/// Checks the header of a connection with the mode "custom-header" and brings it into its one written form;
/// removes it from all others, and from their keys what it stands for (clean_connection_key). Throws ApiError
/// 400 when the header cannot be used.
void normalize_connection_auth(Json& connection);
