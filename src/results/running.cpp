#include "results/running.h"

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

Json nothing_delivered_answer(const Json& journal)
{
    const Json& problem = get_json_member(journal, "lastRecoveryError");
    return {{"state", "pending"}, {"clientRequestId", get_json_member(journal, "requestId")},
        {"message", problem.is_string() ? problem : Json("原任务仍在处理，已保留恢复记录；不会自动重新生成")},
        {"outcomeUnknown", false}};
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
