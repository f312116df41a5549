#include "results/collect.h"

#include <condition_variable>
#include <mutex>
#include <unordered_set>

#include "records/unfinished_work.h"
#include "results/recover.h"
#include "store/files.h"

namespace {

/// The orders whose services still owe an answer.
struct Asked {
    std::mutex mutex;
    std::condition_variable_any answered;
    std::unordered_set<std::string> journals;
    std::unordered_set<std::string> in_doubt; // all that were asked for in this run of the program
};

void collect(AppState& state, const std::string& journal)
{
    try {
        recover_generation(state, read_json_guarded(journal));
    } catch (const std::exception&) {
        // Whoever asks for it on the canvas is told why.
    }
    auto& asked = state.shared<Asked>();
    const std::lock_guard lock(asked.mutex);
    asked.journals.erase(journal);
    asked.answered.notify_all();
}

}

void collect_results(AppState& state, const std::stop_token& stop, std::chrono::milliseconds patience)
{
    auto& asked = state.shared<Asked>();
    for (const JournalFacts& journal : list_awaited_generations(state)) {
        const std::string path = journal.path.native();
        std::unique_lock lock(asked.mutex);
        if (stop.stop_requested()) return;
        // A service may know them again, or an older version has asked at a wrong address.
        if (journal.interrupted && !asked.in_doubt.insert(path).second) continue;
        if (!asked.journals.insert(path).second) continue;
        lock.unlock();
        if (!state.background.start([&state, path](const std::stop_token&) { collect(state, path); }))
            collect(state, path); // no thread is to be had
        lock.lock();
        asked.answered.wait_for(lock, stop, patience, [&] { return !asked.journals.contains(path); });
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
