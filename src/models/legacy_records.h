#pragma once

#include "base/json.h"

/// One record of the older model list `modelConfigs`, with every known field in its one valid form and
/// all other fields as they are. The catalog's seed and migration rows have the same shape. A result
/// passes through again unchanged. Throws InternalError when the record is no object with an id.
Json normalize_legacy_model_config(const Json& record);
