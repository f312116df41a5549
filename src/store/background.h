#pragma once

#include <functional>
#include <future>
#include <mutex>
#include <stop_token>
#include <vector>

/// Work that goes on after the request that began it was answered.
class BackgroundWork {
public:
    /// Runs `work` on a thread of its own; what it throws is logged. False when there is no thread to be
    /// had.
    bool start(std::function<void(std::stop_token)> work);

    /// Asks all of it to stop and waits until it has.
    void end();

private:
    std::stop_source stop_;
    std::mutex mutex_;
    std::vector<std::future<void>> running_;
};
