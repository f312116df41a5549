#pragma once

#include <string_view>

#include "base/json.h"

/// The models, providers and migrations that the program ships with: models/catalog.json, parsed at
/// the first call. A fault in it is a fault of the build and ends the program.
const Json& builtin_catalog() noexcept;

/// Image versions that are never offered. The text is compared trimmed and without regard to case.
bool is_hidden_image_version_id(std::string_view id);

/// The catalog's withdrawn model ids, compared exactly.
bool is_retired_catalog_model_id(std::string_view id);

/// The video series that a model id, upstream id or label belongs to; empty when it is none of a
/// known video model.
std::string_view find_video_preset(std::string_view text);

/// The video series of a model record or of an older model configuration; empty when unknown.
std::string_view detect_video_family(const Json& record);
