#include "results/collect.h"

#include <chrono>
#include <condition_variable>
#include <future>
#include <mutex>
#include <unordered_set>

#include "records/unfinished_work.h"
#include "results/recover.h"
#include "store/files.h"

namespace {

/// How long the others wait for an answer.
constexpr std::chrono::seconds patience{10};

/// Orders whose services still owe an answer.
struct Asked {
    std::mutex mutex;
    std::unordered_set<std::string> journals;
    std::unordered_set<std::string> in_doubt; // all that were asked for in this run of the program
};

void collect(AppState& state, const std::filesystem::path& journal)
{
    try {
        recover_generation(state, read_json_guarded(journal));
    } catch (const std::exception&) {
        // Whoever asks for it on the canvas is told why.
    }
    auto& asked = state.shared<Asked>();
    const std::lock_guard lock(asked.mutex);
    asked.journals.erase(journal.native());
}

}

void collect_results(AppState& state, const std::stop_token& stop)
{
    auto& asked = state.shared<Asked>();
    for (const JournalFacts& journal : list_awaited_generations(state)) {
        if (stop.stop_requested()) return;
        {
            const std::lock_guard lock(asked.mutex);
            // A service may know them again, or an older version has asked at a wrong address.
            if (journal.interrupted && !asked.in_doubt.insert(journal.path.native()).second) continue;
            if (!asked.journals.insert(journal.path.native()).second) continue;
        }
        const auto end = std::make_shared<std::promise<void>>();
        const bool is_begun = state.background.start([&state, path = journal.path, end](std::stop_token) {
            collect(state, path);
            end->set_value();
        });
        if (is_begun)
            end->get_future().wait_for(patience);
        else
            collect(state, journal.path);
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
