#pragma once

#include <string_view>

#include "base/json.h"

/// The ways to authenticate that an older model configuration may name.
inline constexpr std::string_view legacy_auth_modes[]
    = {"bearer", "x-goog-api-key", "bearer-and-x-goog-api-key"};

/// One record of the older model list `modelConfigs`, with every known field in its one valid form and
/// all other fields as they are. The catalog's seed and migration rows have the same shape. A result
/// passes through again unchanged. Throws InternalError when the record is no object with an id.
Json normalize_legacy_model_config(const Json& record);
