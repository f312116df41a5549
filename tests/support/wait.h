#pragma once

#include <chrono>
#include <thread>

#include <gtest/gtest.h>

namespace support {

/// Fails the test when the condition has not come true after ten seconds.
template <class Condition>
void wait_until(const Condition& condition)
{
    for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(condition());
}

}
