/*
 * Runs each task on its own thread and keeps the futures, so that end can request a stop and wait
 * until no task is left.
 */
#include "store/background.h"

#include <chrono>
#include <iostream>
#include <system_error>
#include <utility>

#include "base/error.h"

namespace {

/// Nobody asks for what it throws.
void run_logged(const std::function<void(std::stop_token)>& work, const std::stop_token& stop)
{
    try {
        work(stop);
    } catch (const std::exception& error) {
        std::cerr << "后台任务失败：" + describe_for_log(error) + "\n";
    }
}

}

bool BackgroundWork::start(std::function<void(std::stop_token)> work)
{
    const std::lock_guard lock(mutex_);
    // Drops finished tasks, so the list does not grow with every start; waiting 0 seconds only
    // asks.
    std::erase_if(running_, [](const std::future<void>& task) {
        return task.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    try {
        running_.push_back(std::async(std::launch::async, run_logged, std::move(work), stop_.get_token()));
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

void BackgroundWork::end()
{
    stop_.request_stop();
    // What is still running may begin more.
    std::vector<std::future<void>> rest;
    do {
        // Waits without the mutex, because a running task that calls start needs it. The first
        // round has nothing to wait for and only takes the list.
        for (const std::future<void>& task : rest) task.wait();
        const std::lock_guard lock(mutex_);
        rest = std::exchange(running_, {});
    } while (!rest.empty());
}
