#include "records/running.h"

#include <mutex>
#include <unordered_map>

namespace {

struct RunningKeys {
    std::mutex mutex;
    std::unordered_map<std::string, bool> is_stopped;
};

}

bool is_submission_running(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    return running.is_stopped.contains(key);
}

void stop_submission(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto known = running.is_stopped.find(key);
    if (known != running.is_stopped.end()) known->second = true;
}

RunningSubmission::RunningSubmission(const AppState& state, std::string key)
    : state_(state)
    , key_(std::move(key))
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    entered_ = running.is_stopped.try_emplace(key_, false).second;
}

RunningSubmission::~RunningSubmission()
{
    leave();
}

bool RunningSubmission::is_stopped() const
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    return running.is_stopped.at(key_);
}

void RunningSubmission::leave()
{
    if (!entered_) return;
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    running.is_stopped.erase(key_);
    entered_ = false;
}
