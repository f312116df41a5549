#pragma once

#include <string>

#include "store/state.h"

/// Makes sure that the tutorial canvas exists, and renews the one of an earlier version that nobody has
/// changed. A deleted one keeps its file and so stays away. Throws InternalError.
void seed_tutorial_canvas(const DataLock& lock, const std::string& owner_id);
