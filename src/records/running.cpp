#include "records/running.h"

#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace {

struct RunningKeys {
    std::mutex mutex;
    std::unordered_map<std::string, bool> is_stopped;
    std::unordered_set<std::string> refused;
};

}

bool is_being_ordered(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    return running.is_stopped.contains(key);
}

bool is_ordering_stopped(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto known = running.is_stopped.find(key);
    return known != running.is_stopped.end() && known->second;
}

void stop_ordering(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    const auto known = running.is_stopped.find(key);
    if (known != running.is_stopped.end()) known->second = true;
}

bool refuse_ordering(const AppState& state, const std::string& key)
{
    auto& running = state.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    if (running.is_stopped.contains(key)) return false;
    running.refused.insert(key);
    return true;
}

OrderingRequest::OrderingRequest(const AppState& state, std::string key)
    : state_(state)
    , key_(std::move(key))
{
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    entered_ = running.is_stopped.try_emplace(key_, running.refused.contains(key_)).second;
}

OrderingRequest::~OrderingRequest()
{
    leave();
}

void OrderingRequest::leave()
{
    if (!entered_) return;
    auto& running = state_.shared<RunningKeys>();
    const std::lock_guard lock(running.mutex);
    running.is_stopped.erase(key_);
    entered_ = false;
}
