#pragma once

#include "base/json.h"
#include "store/state.h"

/// Stores every fetched result of a journal as a file of the history, with the record of the generation.
/// `still_expected`: more may arrive later, and the record is then "partial". Returns the generation with its
/// `assets`. Throws CodedApiError.
Json save_recovered_outputs(AppState& state, Json& journal, bool still_expected);
