#pragma once

#include <string>

#include "store/state.h"

/// What requests of this process are ordering right now, by its key: a generation has the one of its journal,
/// a job of a canvas that of canvas_job_key. While a key is in the set, its request holds the record and
/// would overwrite what others write. A record that says "running" without being in the set was cut off:
/// nobody waits for its answer any more.

/// True when the key is in the set.
bool is_being_ordered(const AppState& state, const std::string& key);

/// Whether stop_ordering or refuse_ordering was called for a request that is in the set.
bool is_ordering_stopped(const AppState& state, const std::string& key);

/// The user wants no more results of this request. What is ordered by now runs to its end.
void stop_ordering(const AppState& state, const std::string& key);

/// Stops a request that has not begun to order, should it still come. False when its key is in the set.
bool refuse_ordering(const AppState& state, const std::string& key);

/// Enters a key and takes it out again at the end, on every way out.
class OrderingRequest {
public:
    /// `entered()` is false when another request already holds the key.
    OrderingRequest(const AppState& state, std::string key);
    ~OrderingRequest();
    OrderingRequest(const OrderingRequest&) = delete;
    OrderingRequest& operator=(const OrderingRequest&) = delete;

    bool entered() const { return entered_; }
    bool is_stopped() const { return is_ordering_stopped(state_, key_); }
    /// Before this request itself hands its record to those who finish the work.
    void leave();

private:
    const AppState& state_;
    std::string key_;
    bool entered_;
};
