#pragma once

#include <string>

#include "base/json.h"
#include "providers/answers.h"
#include "store/state.h"

/// Asks the provider once for a task of the journal. A task that cannot be asked for runs; after ten minutes
/// of refused questions it is lost. Changes the journal in memory only: marks a failed task and says why in
/// `errors`, marks one that the provider does not know as `unlisted`, notes in `doubt` why one is lost, and
/// in `lastRecoveryError` why the provider could not be asked. Throws ApiError when the settings no longer
/// have the task's connection.
TaskAnswer query_recovery_task(AppState& state, Json& journal, Json& task, const std::string& model_id);
