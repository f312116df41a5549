#pragma once

#include <string_view>

#include "base/json.h"

/// The name that every settings file carries.
inline constexpr std::string_view transfer_format = "lumetra-api-settings";

/// What travels in a settings file. Everything else in a record stays on its machine.

Json pick_connection_fields(const Json& connection);
Json pick_model_fields(const Json& model);
Json pick_model_extra_fields(const Json& extra);

/// The routes of a list that lead over a connection, without fields that are null.
Json pick_routes(const Json& routes);
