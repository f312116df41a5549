#pragma once

#include <functional>

#include "generation/intake.h"
#include "store/state.h"

/// Orders a generation, one result after another, and brings what the provider delivers at once into the
/// journal folder. The journal is on disk before anything is sent; afterwards it is ready for the recovery.
/// When another request has written it meanwhile, nothing is ordered. No further result is ordered once
/// `is_stopped` says so. Throws InternalError.
void run_generation(AppState& state, GenerationOrder order, const std::function<bool()>& is_stopped);
