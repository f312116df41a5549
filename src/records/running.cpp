#include "records/running.h"

#include <mutex>
#include <optional>
#include <unordered_map>

namespace {

using Clock = std::chrono::steady_clock;

/// With the time of the last question.
struct RunningKeys {
    std::mutex mutex;
    std::unordered_map<std::string, std::optional<Clock::time_point>> keys;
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
    known->second = Clock::now();
    return true;
}

RunningSubmission::RunningSubmission(const AppState& state, std::string key)
    : state_(state)
    , key_(std::move(key))
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto [known, is_new] = running.keys.try_emplace(key_);
    if (!is_new) known->second = Clock::now();
    entered_ = is_new;
}

RunningSubmission::~RunningSubmission()
{
    leave();
}

bool RunningSubmission::has_client() const
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto known = running.keys.find(key_);
    return known != running.keys.end() && known->second && Clock::now() - *known->second < client_patience;
}

void RunningSubmission::leave()
{
    if (!entered_) return;
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    running.keys.erase(key_);
    entered_ = false;
}
