#pragma once

#include <string>

#include "base/json.h"
#include "store/state.h"

/// The requests that are being submitted right now, by their journal key. A recover call for one of them
/// neither asks the provider nor saves anything: the run holds the journal and would overwrite it.

/// True when the key is in the set.
bool is_submission_running(const AppState& state, const std::string& key);

/// The body that answers whoever asks for a request that is in the set, or for one that has brought nothing
/// yet: `state` is "pending". `journal` needs no more than its `requestId`.
Json nothing_delivered_answer(const Json& journal);

/// Enters a key and takes it out again at the end, on every way out.
class RunningSubmission {
public:
    /// `entered()` is false when another request already holds the key; the set is then left as it is.
    RunningSubmission(const AppState& state, std::string key);
    ~RunningSubmission();
    RunningSubmission(const RunningSubmission&) = delete;
    RunningSubmission& operator=(const RunningSubmission&) = delete;

    bool entered() const { return entered_; }
    /// Before this request itself hands its journal to the recovery.
    void leave();

private:
    const AppState& state_;
    std::string key_;
    bool entered_;
};
