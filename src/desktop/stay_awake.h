#pragma once

#include <chrono>

#include "desktop/state.h"

/// Asks again and again, until the program ends, whether something is under way, and keeps the computer awake
/// for as long: an answer that comes while it sleeps is lost, though it was paid for.
void stay_awake_for_work(NativeState& native, std::chrono::milliseconds pause = std::chrono::seconds(60));
