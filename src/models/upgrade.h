#pragma once

#include "base/json.h"

/// A version-2 settings document made from the settings of older versions: `modelConfigs` and
/// `globalProviderSettings` of `document`. The same input gives the same ids.
Json build_api_settings_from_legacy(const Json& document);

/// The settings of a loaded application data document: a repaired copy of the stored version 2, else
/// what build_api_settings_from_legacy makes.
Json read_api_settings_v2(const Json& document);
