#pragma once

#include <optional>

#include "base/json.h"
#include "store/state.h"

/// The journal of a work of the history; nothing when there is none. Takes the data lock. Throws
/// InternalError when a journal that cannot be read comes before it.
std::optional<Json> find_journal_of_work(AppState& state, const Json& work);
