#include "records/running.h"

#include <mutex>
#include <unordered_set>

namespace {

struct RunningKeys {
    std::mutex mutex;
    std::unordered_set<std::string> keys;
};

}

bool is_submission_running(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    return running.keys.contains(key);
}

RunningSubmission::RunningSubmission(const AppState& state, std::string key)
    : state_(state)
    , key_(std::move(key))
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    entered_ = running.keys.insert(key_).second;
}

RunningSubmission::~RunningSubmission()
{
    leave();
}

void RunningSubmission::leave()
{
    if (!entered_) return;
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    running.keys.erase(key_);
    entered_ = false;
}
