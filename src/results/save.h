#pragma once

#include <string>

#include "base/json.h"
#include "store/state.h"

struct SavedResults {
    Json work; // the record of the history with its `assets`
    std::string refusal; // why an edit could not be put back into its source; empty when it was
};

/// Stores every fetched result of a journal as a file of the history, with the record of the work.
/// `still_expected`: more may arrive later, and the record is then "partial". The journal is saved when its
/// results are stored and the history is not: so the next call finds them. What changes then is left to the
/// caller. A stored result that is no picture any more waits to be fetched again. Throws
/// InternalError; the history is unchanged then.
SavedResults save_recovered_outputs(AppState& state, Json& journal, bool still_expected);

/// Removes the fetched files that the history has taken over. To be called when both it and the journal are
/// saved: until then they are all that is left of a result. Precision edits keep theirs, which the user can
/// look at.
void remove_fetched_files(const AppState& state, const Json& journal);
