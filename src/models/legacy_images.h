#pragma once

#include "base/json.h"

/// True when an older image configuration lives on: it is a model that the catalog lists, or a tool that
/// edits pictures. Relay pools once collected every image model that a provider named.
bool is_kept_legacy_image(const Json& config);
