#include "desktop/instance.h"

#include <future>

#include <gtest/gtest.h>

#include "support/folder.h"

namespace {

TEST(SingleInstance, LaterStartsReachTheFirstUntilItLetsGo)
{
    const TemporaryFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.path().c_str(), 1);
    put_file(folder / "lumetra.socket", "left by a program that was killed");

    SingleInstance first("lumetra");
    ASSERT_TRUE(first.is_first());
    {
        const SingleInstance early("lumetra");
        EXPECT_FALSE(early.is_first());
        early.show_first("lost: the first does not listen yet");
    }
    std::promise<std::string> activation;
    first.listen([&](std::string text) { activation.set_value(std::move(text)); });
    SingleInstance("lumetra").show_first("token");
    EXPECT_EQ(activation.get_future().get(), "token");
    EXPECT_TRUE(SingleInstance("lumetra-demo").is_first());

    first.release();
    const SingleInstance next("lumetra");
    EXPECT_TRUE(next.is_first());
    ::unsetenv("XDG_RUNTIME_DIR");
}

}
