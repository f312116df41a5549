#pragma once

#include <functional>

#include "store/state.h"

/// From now on SIGTERM, SIGINT and SIGHUP end the program in good order: nothing more is ordered, paid
/// answers that are under way get 20 seconds to arrive, and what the disk did not take yet is written. A
/// second signal ends it at once. Signals that were ignored at the start stay so. `on_begin` is called first.
void end_on_signals(AppState& state, std::function<void()> on_begin = [] { });

/// For the very end of the program. A thread that hangs on a network share keeps open what the program has
/// open, even after its end. So the window leaves the screen, and the next start finds the port free, with
/// what the browser keeps for it.
void close_connections();
