#pragma once

#include "base/json.h"
#include "store/state.h"

/// The small record of a generation that the statistics read: "call-logs/{day}/{generationId}.json".
/// Brought up to date by every save of its journal. Throws InternalError.
void upsert_call_log(const DataLock& lock, const Json& journal);
