#include "library/share.h"

#include <algorithm>
#include <future>
#include <thread>

#include "library/failures.h"

namespace {

using Step = std::function<void(const std::shared_ptr<Progress>&)>;

/// How often a wait asks whether anybody still wants its end.
constexpr std::chrono::milliseconds look_interval(100);

/// Runs the step on a thread of its own.
std::future<void> start(Step step, std::shared_ptr<Progress> progress)
{
    std::packaged_task<void()> task([step = std::move(step), progress = std::move(progress)] {
        try {
            step(progress);
        } catch (const ApiError&) {
            throw;
        } catch (const InternalError& error) {
            throw describe_library_failure(error);
        }
    });
    std::future<void> end = task.get_future();
    std::thread(std::move(task)).detach();
    return end;
}

}

void Progress::moved()
{
    if (is_given_up_) throw InternalError("等待超时");
    last_move_ = Clock::now();
}

void ShareWorker::begin(Step step)
{
    start(std::move(step), std::make_shared<Progress>());
}

void ShareWorker::wait_for(Step step, const std::function<bool()>& is_unwanted)
{
    check_not_hanging();
    const auto progress = std::make_shared<Progress>();
    std::future<void> end = start(std::move(step), progress);
    const auto end_of_patience = [&] { return progress->last_move() + patience.load(); };
    const auto next_look = [&] {
        return is_unwanted ? std::min(end_of_patience(), Progress::Clock::now() + look_interval)
                           : end_of_patience();
    };
    while (end.wait_until(next_look()) != std::future_status::ready) {
        if (is_unwanted && is_unwanted()) progress->give_up();
        if (Progress::Clock::now() >= end_of_patience()) give_up(progress);
    }
    end.get();
}

void ShareWorker::check_not_hanging()
{
    const std::lock_guard lock(mutex_);
    std::erase_if(hanging_, [](const auto& step) { return step.expired(); });
    if (!hanging_.empty()) throw unreachable_library();
}

void ShareWorker::give_up(const std::shared_ptr<Progress>& progress)
{
    progress->give_up();
    const std::lock_guard lock(mutex_);
    hanging_.push_back(progress);
    throw unreachable_library();
}

std::shared_ptr<ShareWorker> ShareWorkers::get(const std::string& path)
{
    const std::lock_guard lock(mutex_);
    std::shared_ptr<ShareWorker>& worker = workers_[path];
    if (!worker) worker = std::make_shared<ShareWorker>();
    return worker;
}
