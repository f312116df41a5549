#include "base/parallel.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

void run_in_parallel(std::size_t count, std::size_t smallest,
    const std::function<void(std::size_t begin, std::size_t end)>& work)
{
    if (count == 0) return;
    // More ranges than threads, so that a thread that lost its processor for a while holds nobody up.
    const std::size_t processors = std::max(1u, std::thread::hardware_concurrency());
    const std::size_t size
        = std::max({smallest, (count + processors * 4 - 1) / (processors * 4), std::size_t(1)});
    const std::size_t ranges = (count + size - 1) / size;

    std::atomic<std::size_t> next{0};
    std::mutex mutex;
    std::exception_ptr failure;
    const auto take_ranges = [&] {
        for (std::size_t range; (range = next++) < ranges;) {
            try {
                work(range * size, std::min(count, (range + 1) * size));
            } catch (...) {
                const std::lock_guard lock(mutex);
                if (!failure) failure = std::current_exception();
                next = ranges;
            }
        }
    };

    {
        std::vector<std::jthread> helpers;
        try {
            while (helpers.size() + 1 < std::min(processors, ranges)) helpers.emplace_back(take_ranges);
        } catch (const std::system_error&) {
            // Without another thread the work takes longer, but it gets done.
        }
        take_ranges();
    }
    if (failure) std::rethrow_exception(failure);
}
