#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// What a provider says of a task. A task that is neither running nor in doubt nor has results has failed.
struct TaskProgress {
    bool running = false;
    bool is_in_doubt = false; // it may have been paid, and nobody can say what became of it
    std::vector<std::string> results; // as extract_output_refs gives them
};

/// Asks the provider once for a task of the journal. Changes the journal in memory only: marks a failed task
/// and says why in `errors`, marks one that the provider does not know as `unlisted`, notes in `doubt` why
/// nobody can say what became of it, and in `lastRecoveryError` why the provider could not be asked. Throws
/// ApiError when the settings no longer have the task's connection.
TaskProgress query_recovery_task(AppState& state, Json& journal, Json& task, const std::string& model_id);
