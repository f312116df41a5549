#pragma once

#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Asks the provider once for a task of the journal. Fetches its results, or marks it failed. Returns true
/// when it still runs. Throws CodedApiError.
bool query_recovery_task(AppState& state, Json& journal, Json& task, std::string_view model_id);
