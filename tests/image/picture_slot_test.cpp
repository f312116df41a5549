/*
 * Starts 24 threads that hold a PictureSlot while they add their size to shared counters, then
 * checks that the total went over the limit only for a job running alone. The counters change only
 * while a slot is held, so an overlap they show is one the slots let through. The results are read
 * once the threads have joined.
 */
#include "image/picture_slot.h"

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace {

/// The beginning of a GIF, which has its size.
std::string picture(std::uint32_t width, std::uint32_t height)
{
    std::string bytes = "GIF89a";
    for (const std::uint32_t side : {width, height}) bytes.append({char(side), char(side >> 8)});
    return bytes + std::string(3, '\0');
}

TEST(PictureSlot, LargeJobsWaitForEachOther)
{
    constexpr int max_megapixels = 160;
    const std::string large = picture(10'000, 8'000), medium = picture(10'000, 5'000);
    std::atomic<int> megapixels = 0, jobs = 0, max_jobs = 0, failures = 0;
    const auto work = [&](int size) {
        const int together = megapixels += size;
        const int beside = ++jobs;
        if (together > max_megapixels && beside > 1) ++failures;
        for (int most = max_jobs; beside > most && !max_jobs.compare_exchange_weak(most, beside);) { }
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        --jobs;
        megapixels -= size;
    };
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 24; ++i) {
            threads.emplace_back([&, i] {
                // Three times 80 megapixels make 240, which is over 160, so such a job must be
                // alone; of the jobs with 50, three fit together (150).
                if (i % 8 == 3) {
                    const PictureSlot slot({large, large, large});
                    work(240);
                } else {
                    const PictureSlot slot = i % 2 ? PictureSlot({medium}) : PictureSlot({}, 50'000'000);
                    // The first slot is still held here, so waiting for room again could leave
                    // threads blocking each other for good.
                    const PictureSlot of_the_same_job({"no picture"});
                    work(50);
                }
            });
        }
    }
    EXPECT_EQ(failures, 0);
    EXPECT_GT(max_jobs, 1);
}

}
