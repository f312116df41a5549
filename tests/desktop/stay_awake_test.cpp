#include "desktop/stay_awake.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/desktop.h"

namespace {

TEST(StayAwake, WhileWorkIsUnderWay)
{
    support::Desktop desktop;
    ++desktop.app.active_requests;
    stay_awake_for_work(desktop.native, std::chrono::milliseconds(1));
    EXPECT_TRUE(desktop.shell.wait_for("keep_awake"));
    --desktop.app.active_requests;
    EXPECT_TRUE(desktop.shell.wait_for("let_sleep"));
    desktop.app.background.end();
    EXPECT_THAT(desktop.shell.calls(), testing::ElementsAre("keep_awake", "let_sleep"));
}

}
