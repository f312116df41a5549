#pragma once

#include "desktop/state.h"

/// Looks for an update once, in the background.
void spawn_startup_update_check(NativeState& native);
