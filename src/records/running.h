#pragma once

#include <functional>
#include <string>

#include "store/state.h"

/// The orders that requests of this process are placing right now, by their key: a generation has the one of
/// its journal, work on a canvas that of canvas_job_key. While an order is in the set, its
/// request holds the record and would overwrite what others write. A record that says "running" without
/// being in the set was cut off: nobody waits for its answer any more.

/// True when the key is in the set.
bool is_submission_running(const AppState& state, const std::string& key);

/// The same for a client who asks what became of his request. Who places the order is told that somebody
/// waits for it.
bool ask_for_submission(const AppState& state, const std::string& key);

/// Enters a key and takes it out again at the end, on every way out.
class RunningSubmission {
public:
    /// `entered()` is false when another request already holds the key; this one has asked for it then.
    /// `on_question` is called on other threads while the key is in the set, and must not wait for anything.
    RunningSubmission(const AppState& state, std::string key, std::function<void()> on_question = [] { });
    ~RunningSubmission();
    RunningSubmission(const RunningSubmission&) = delete;
    RunningSubmission& operator=(const RunningSubmission&) = delete;

    bool entered() const { return entered_; }
    /// Before this request itself hands its record to those who finish the work.
    void leave();

private:
    const AppState& state_;
    std::string key_;
    bool entered_;
};
