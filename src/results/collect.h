#pragma once

#include <stop_token>

#include "store/state.h"

/// Asks once for each order of the last day whose results are still missing, and saves what has arrived.
/// Those that no service could tell anything about are asked for once in a run of the program. It orders
/// nothing. A failure leaves the order for the next time, and a silent service holds up no others.
void collect_results(AppState& state, const std::stop_token& stop = {});

/// Does so every minute until the program ends: the user may have left the canvas or started the program
/// anew, and some services keep a paid result for ten minutes only.
void keep_collecting_results(AppState& state);
