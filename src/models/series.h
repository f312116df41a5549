#pragma once

#include "base/json.h"

/// The 38 series that models are grouped in, each {"id", "kind", "label", "defaultProtocol"} and, where
/// they apply, "canvasFeatured", "taskTags" and "hideWhenEmpty".
const Json& build_model_series_table();
