#pragma once

#include "base/json.h"
#include "store/state.h"

/// "minimax-h3-recovery-tasks.json" lists the video tasks of older versions. It is only brought up to date
/// here, never made.
void update_legacy_h3_task(const DataLock& lock, const Json& journal);
