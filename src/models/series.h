#pragma once

#include <string_view>

#include "base/json.h"

/// The 38 series that models are grouped in, each {"id", "kind", "label", "defaultProtocol"} and, where
/// they apply, "canvasFeatured", "taskTags" and "hideWhenEmpty".
const Json& build_model_series_table();

/// The row of a series; null when there is none.
const Json& find_model_series(std::string_view id);
