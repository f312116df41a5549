#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"

/// The import of the model settings that older versions left in the application data document.
///
/// First migrate_legacy_settings brings the old members up to date with the catalog, once for each of its
/// migrations. Then build_api_settings_from_legacy joins relay profiles, configurations and canvas services
/// that share an endpoint into connections, and what they name into models with routes. From then on the
/// result counts, and the old members stay as they are for older versions of the program.

/// `settings` holds the members `modelConfigs`, `globalProviderSettings` and `upstreamApiKeys` of the
/// document, as far as it has them. Running it again changes nothing.
///
/// Returns the marker files of the migrations that ran for the first time, to be written once the result
/// is saved. Throws InternalError for settings whose shape no step could read, and for a marker file that
/// cannot be read.
std::vector<std::filesystem::path> migrate_legacy_settings(
    const std::filesystem::path& data_root, Json& settings, bool has_v2_settings);

/// A version-2 settings document made from `modelConfigs` and `globalProviderSettings` of `document`. The
/// same input gives the same ids.
Json build_api_settings_from_legacy(const Json& document);
