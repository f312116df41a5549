#include "results/collect.h"

#include <chrono>
#include <condition_variable>

#include "records/unfinished_work.h"
#include "results/recover.h"
#include "store/files.h"

void collect_results(AppState& state, const std::stop_token& stop)
{
    for (const JournalFacts& journal : list_awaited_generations(state)) {
        if (stop.stop_requested()) return;
        try {
            recover_generation(state, read_json_guarded(journal.path));
        } catch (const std::exception&) {
            // Whoever asks for it on the canvas is told why.
        }
    }
}

void keep_collecting_results(AppState& state)
{
    state.background.start([&state](const std::stop_token& stop) {
        std::mutex mutex;
        std::condition_variable_any end;
        while (true) {
            std::unique_lock lock(mutex);
            end.wait_for(lock, stop, std::chrono::minutes(1), [] { return false; });
            if (stop.stop_requested()) return;
            try {
                collect_results(state, stop);
            } catch (const std::exception&) {
                // The data folder may be away for a while.
            }
        }
    });
}
