#include "records/running.h"

#include <mutex>
#include <unordered_map>

namespace {

/// With what to call when somebody asks.
struct RunningKeys {
    std::mutex mutex;
    std::unordered_map<std::string, std::function<void()>> keys;
};

}

bool is_submission_running(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    return running.keys.contains(key);
}

bool ask_for_submission(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto known = running.keys.find(key);
    if (known == running.keys.end()) return false;
    known->second();
    return true;
}

RunningSubmission::RunningSubmission(
    const AppState& state, std::string key, std::function<void()> on_question)
    : state_(state)
    , key_(std::move(key))
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto [known, is_new] = running.keys.try_emplace(key_, std::move(on_question));
    if (!is_new) known->second();
    entered_ = is_new;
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
