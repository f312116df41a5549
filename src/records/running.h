#pragma once

#include <string>

#include "store/state.h"

/// The orders that requests of this process are placing right now, by their key: a generation has the one of
/// its journal, work on a canvas that of canvas_job_key. While an order is in the set, its
/// request holds the record and would overwrite what others write. A record that says "running" without
/// being in the set was cut off: nobody waits for its answer any more.

/// True when the key is in the set.
bool is_submission_running(const AppState& state, const std::string& key);

/// The user wants no more results of this request. What is ordered by now runs to its end.
void stop_submission(const AppState& state, const std::string& key);

/// Enters a key and takes it out again at the end, on every way out.
class RunningSubmission {
public:
    /// `entered()` is false when another request already holds the key.
    RunningSubmission(const AppState& state, std::string key);
    ~RunningSubmission();
    RunningSubmission(const RunningSubmission&) = delete;
    RunningSubmission& operator=(const RunningSubmission&) = delete;

    bool entered() const { return entered_; }
    /// Whether stop_submission was called for it.
    bool is_stopped() const;
    /// Before this request itself hands its record to those who finish the work.
    void leave();

private:
    const AppState& state_;
    std::string key_;
    bool entered_;
};
