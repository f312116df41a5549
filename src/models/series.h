#pragma once

#include <string_view>

#include "base/json.h"

/// The 38 series that models are grouped in, each {"id", "kind", "label", "defaultProtocol"} and, where
/// they apply, "canvasFeatured", "taskTags" and "hideWhenEmpty".
const Json& build_model_series_table();

/// True when the table has this series for models of this kind.
bool is_series_of_kind(std::string_view kind, std::string_view series);

/// The series of a model that names none. Empty unless `kind` is "image", "video", "audio" or "chat".
std::string_view default_series_of_kind(std::string_view kind);

/// The row of a series; null when there is none.
const Json& find_model_series(std::string_view id);
