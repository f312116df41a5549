#include "store/background.h"

#include <atomic>
#include <chrono>
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "base/error.h"

namespace {

TEST(BackgroundWork, SaysWhyItFailed)
{
    testing::internal::CaptureStderr();
    BackgroundWork work;
    work.start([](const std::stop_token&) { throw InternalError("磁盘已满"); });
    work.end();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "后台任务失败：磁盘已满\n");
}

TEST(BackgroundWork, EndsWhenAskedTo)
{
    std::atomic<int> ended = 0;
    std::latch running(2);
    BackgroundWork work;
    work.start([](const std::stop_token&) { throw 1; });
    for (int i = 0; i < 2; ++i) {
        work.start([&](const std::stop_token& stop) {
            running.count_down();
            while (!stop.stop_requested()) std::this_thread::yield();
            ++ended;
        });
    }
    running.wait();
    EXPECT_EQ(ended, 0);
    work.end();
    EXPECT_EQ(ended, 2);
}

TEST(BackgroundWork, WaitsForWhatBeginsWhileItEnds)
{
    std::atomic<int> ended = 0;
    BackgroundWork work;
    work.start([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) std::this_thread::yield();
        std::this_thread::sleep_for(std::chrono::milliseconds(20)); // it is being waited for by now
        for (int i = 0; i < 20; ++i) {
            work.start([&](const std::stop_token&) {
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                ++ended;
            });
        }
    });
    work.end();
    EXPECT_EQ(ended, 20);
}

}
