#include "store/background.h"

#include <chrono>
#include <system_error>

bool BackgroundWork::start(std::function<void(std::stop_token)> work)
{
    const std::lock_guard lock(mutex_);
    std::erase_if(running_, [](const std::future<void>& task) {
        return task.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    try {
        running_.push_back(std::async(std::launch::async, std::move(work), stop_.get_token()));
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

void BackgroundWork::end()
{
    stop_.request_stop();
    for (const std::future<void>& task : running_) task.wait();
}
