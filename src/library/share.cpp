#include "library/share.h"

void Progress::moved()
{
    if (is_given_up_) throw InternalError("等待超时");
    last_move_ = Clock::now();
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
