#pragma once

#include <filesystem>
#include <vector>

#include "base/json.h"

/// Brings the older model settings up to date with the catalog. `settings` holds the members
/// `modelConfigs`, `globalProviderSettings` and `upstreamApiKeys` of the application data document, as far
/// as it has them. Running it again changes nothing.
///
/// Returns the marker files of the migrations that ran for the first time, to be written once the result
/// is saved. Throws InternalError for settings whose shape no step could read, and for a marker file that
/// cannot be read.
std::vector<std::filesystem::path> migrate_legacy_settings(
    const std::filesystem::path& data_root, Json& settings, bool has_v2_settings);
