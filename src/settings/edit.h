#pragma once

#include <functional>

#include "base/json.h"
#include "http/response.h"
#include "store/app_data.h"

/// Changes a copy of the model settings. Returns what the answer tells besides "ok" and "settings": an
/// object, or null. What it throws becomes the answer, and nothing is saved.
using SettingsEdit = std::function<Json(const DataLock& lock, Json& settings)>;

/// One edit from the load to the answer, with the data lock held all the time.
http::Response edit_model_settings(AppState& state, const SettingsEdit& edit);

// The steps of such an edit, for those that differ in one of them.

/// The application data document with its model settings brought to the current version.
SharedJson load_model_settings(const DataLock& lock);

/// Saves the document with other model settings, which get the time of now. Returns it as saved.
SharedJson save_model_settings(const DataLock& lock, const Json& document, Json settings);

/// `members` with "ok" and the settings of the document as the page sees them.
http::Response answer_edit(const DataLock& lock, const Json& document, Json members);
