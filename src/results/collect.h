#pragma once

#include <chrono>
#include <stop_token>

#include "store/state.h"

/// Asks once for each order of the last day whose results are still missing, and saves what has arrived.
/// Those that no service could tell anything about are asked for once in a run of the program. It orders
/// nothing. A failure leaves the order for the next time. A service may be silent for minutes, and others
/// keep their results for ten: they wait no longer than `patience` for it.
void collect_results(AppState& state, const std::stop_token& stop = {},
    std::chrono::milliseconds patience = std::chrono::seconds(10));

/// Does so every minute until the program ends: the user may have left the canvas or started the program
/// anew, and some services keep a paid result for ten minutes only.
void keep_collecting_results(AppState& state);
