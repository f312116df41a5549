#pragma once

#include "base/json.h"
#include "store/app_data.h"

/// The application data document with its older model settings brought up to date. Saves it, and marks
/// the migrations as done, only when something changed. Every reader and editor of the model settings
/// starts here. Throws InternalError; older settings with an unusable shape stay as they are.
SharedJson load_and_migrate_model_settings(const DataLock& lock);

/// The same document with current version-2 settings under "apiSettingsV2". Saves it only when they had
/// to be made or repaired; what an older version left is copied aside first. Throws InternalError.
SharedJson ensure_api_settings_v2(const DataLock& lock, SharedJson document);

/// The settings of a loaded document: a repaired copy of the stored version 2, else what older settings
/// give. Saves nothing.
Json read_api_settings_v2(const Json& document);
