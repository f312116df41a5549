#include "desktop/close_flow.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "desktop/page_calls.h"
#include "support/desktop.h"

namespace {

using testing::ElementsAre;
using Clock = std::chrono::steady_clock;

struct CloseFlowTest : support::Desktop, testing::Test {
    CloseFlowTest()
    {
        PageCall first = call("desktop_command", {{"action", "getAppearance"}});
        first.answer = first.refuse = [](const std::string&) { };
        answer_page_call(native, std::move(first));
        shell.on_event = [this](const std::string& event, const Json& payload) {
            EXPECT_EQ(event, "desktop-can-close");
            questions.push_back(payload["requestId"]);
            if (answers) respond({{"requestId", questions.back()}, {"canClose", can_close}});
        };
    }

    void respond(const Json& arguments)
    {
        desktop_close_response(native, call("desktop_close_response", arguments));
    }

    /// Runs one whole flow.
    std::vector<std::string> leave(const std::string& reason = {})
    {
        const std::size_t before = shell.calls().size();
        request_exit(native, reason);
        app.background.end();
        const std::vector<std::string> all = shell.calls();
        return {all.begin() + before, all.end()};
    }

    bool answers = true;
    bool can_close = true;
    std::vector<std::string> questions;
};

TEST_F(CloseFlowTest, EndsAtOnceWhenNothingWouldBeLost)
{
    EXPECT_THAT(leave(), ElementsAre("exit"));
    EXPECT_THAT(leave(), ElementsAre()) << "it ends only once";
}

TEST(CloseFlow, EndsAtOnceWhileThePageIsStillLoading)
{
    support::Desktop desktop;
    request_exit(desktop.native);
    desktop.app.background.end();
    EXPECT_THAT(desktop.shell.calls(), ElementsAre("exit"));
}

TEST_F(CloseFlowTest, RestartsWhenThatWasAskedFor)
{
    EXPECT_THAT(leave("restart"), ElementsAre("restart"));
}

TEST_F(CloseFlowTest, AsksTheUserWhileThePageHasUnsavedWork)
{
    can_close = false;
    const auto start = Clock::now();
    EXPECT_THAT(leave("restart"), ElementsAre("show_window", "ask 确认退出"));
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(3)) << "a page that says no is not waited for";

    shell.on_question = [](const Question& question) { return question.yes == "中断并退出"; };
    EXPECT_THAT(leave(), ElementsAre("show_window", "ask 确认退出", "exit")) << "the reason is gone";
    ASSERT_EQ(questions.size(), 2u);
    EXPECT_NE(questions[0], questions[1]);
}

TEST_F(CloseFlowTest, AsksTheUserWhileSomethingRuns)
{
    ++app.active_requests;
    EXPECT_THAT(leave(), ElementsAre("show_window", "ask 确认退出"));
    EXPECT_EQ(refusal("restart"), "请等待保存或生成完成后重启");
    --app.active_requests;
    std::filesystem::create_directories(app.data_root / "ai-canvases/a/jobs/b.json"); // cannot be read
    EXPECT_THAT(leave(), ElementsAre("show_window", "ask 确认退出")) << "that nothing runs is not known";
}

TEST_F(CloseFlowTest, AFailureOnTheWayLeavesAWayOut)
{
    shell.on_question = [](const Question&) -> bool { throw std::runtime_error("no display"); };
    can_close = false;
    EXPECT_THAT(leave(), ElementsAre("show_window", "ask 确认退出", "show_error 无法退出: no display"));
    can_close = true;
    EXPECT_THAT(leave(), ElementsAre("exit"));
}

TEST_F(CloseFlowTest, AHangingPageIsNotWaitedForLong)
{
    answers = false;
    const auto start = Clock::now();
    request_exit(native);
    while (questions.empty()) std::this_thread::yield();
    respond({{"requestId", "another"}, {"canClose", true}});
    EXPECT_NE(error_of([&] { respond({{"requestId", questions[0]}, {"canClose", "true"}}); }), "");
    PageCall foreign = call("desktop_close_response", {{"requestId", questions[0]}, {"canClose", true}});
    foreign.page = "https://example.com/";
    EXPECT_EQ(error_of([&] { desktop_close_response(native, foreign); }), "无效的桌面请求");
    app.background.end();
    EXPECT_GE(Clock::now() - start, std::chrono::seconds(4));
    EXPECT_THAT(shell.calls(), ElementsAre("show_window", "ask 确认退出"));
    respond({{"requestId", questions[0]}, {"canClose", true}}); // too late, but no error
}

TEST_F(CloseFlowTest, TheCloseBoxHidesTheWindowWhereATrayCanBringItBack)
{
    on_window_close(native);
    EXPECT_THAT(shell.calls(), ElementsAre("hide_window"));
    shell.tray = false;
    on_window_close(native);
    EXPECT_TRUE(shell.wait_for("exit"));
}

TEST_F(CloseFlowTest, AnUpdateThatCannotBeInstalledKeepsTheProgram)
{
    native.update_state = {{"phase", "available"}};
    EXPECT_THAT(leave("update"), ElementsAre("show_error 更新安装失败: 更新尚未下载完成"));
    EXPECT_THAT(leave(), ElementsAre("exit"));
}

}
