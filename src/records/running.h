#pragma once

#include <chrono>
#include <string>

#include "store/state.h"

/// The orders that requests of this process are placing right now, by their key: a generation has the one of
/// its journal, work on a canvas that of canvas_job_key. While an order is in the set, its
/// request holds the record and would overwrite what others write. A record that says "running" without
/// being in the set was cut off: nobody waits for its answer any more.

/// True when the key is in the set.
bool is_submission_running(const AppState& state, const std::string& key);

/// The same for a client who asks what became of his request. He counts as the one who waits for it, also
/// when the page that ordered was loaded anew.
bool ask_for_submission(const AppState& state, const std::string& key);

/// A client that has not asked for this long is gone.
constexpr std::chrono::minutes client_patience{3};

/// Enters a key and takes it out again at the end, on every way out.
class RunningSubmission {
public:
    /// `entered()` is false when another request already holds the key; this one has asked for it then.
    RunningSubmission(const AppState& state, std::string key);
    ~RunningSubmission();
    RunningSubmission(const RunningSubmission&) = delete;
    RunningSubmission& operator=(const RunningSubmission&) = delete;

    bool entered() const { return entered_; }
    /// True when somebody else has asked for it lately.
    bool has_client() const;
    /// Before this request itself hands its record to those who finish the work.
    void leave();

private:
    const AppState& state_;
    std::string key_;
    bool entered_;
};
