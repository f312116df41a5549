#include "base/separate_files.h"

#include <condition_variable>
#include <future>
#include <mutex>

#include <linux/close_range.h>
#include <unistd.h>

SeparateFiles::SeparateFiles(const std::function<std::vector<Descriptor>()>& open)
{
    std::promise<void> opened;
    std::future<void> end = opened.get_future();
    keeper_ = std::jthread([&open, opened = std::move(opened)](const std::stop_token& stop) mutable {
        ::close_range(3, ~0U, CLOSE_RANGE_UNSHARE);
        std::vector<Descriptor> files;
        try {
            files = open();
        } catch (...) {
            return opened.set_exception(std::current_exception());
        }
        opened.set_value();
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait(lock, stop, [] { return false; });
    });
    end.get();
}
