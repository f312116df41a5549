#include <chrono>
#include <csignal>
#include <future>
#include <regex>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http/server.h"
#include "support/generation.h"
#include "support/wait.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

/// The real program with its window, on a screen that nobody sees and without a session bus.
class Window : public testing::Test {
protected:
    std::unique_ptr<support::Process> start(
        const std::string& profile, std::vector<std::string> environment = {}) const
    {
        environment.insert(environment.end(),
            {"DISPLAY=" + display_, "WAYLAND_DISPLAY=", "GDK_BACKEND=x11",
                "XDG_RUNTIME_DIR=" + folder_.path().string(), "DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere"});
        return std::make_unique<support::Process>(
            "lumetra", std::vector<std::string>{"--profile", folder_ / profile}, environment);
    }

    /// Waits until that many windows with the program's name are there.
    bool finds_windows(int count) const
    {
        const std::string search = "xdotool search --onlyvisible --name '^澄岚云笺$' | wc -l";
        return comes_true("[ $(" + search + ") = " + std::to_string(count) + " ]");
    }

    static std::uint16_t free_port() { return http::Server(0).port(); }

    /// Waits for a condition of the shell's.
    bool comes_true(const std::string& condition) const
    {
        support::Process waiting("/usr/bin/timeout",
            {"20", "sh", "-c", "until " + condition + "; do sleep 0.1; done"},
            {"DISPLAY=" + display_, "LC_ALL=C.UTF-8"});
        return waiting.wait() == 0;
    }

    TemporaryFolder folder_;
    support::Process screen_{
        "/usr/bin/Xvfb", {"-displayfd", "1", "-screen", "0", "1600x1100x24", "-nolisten", "tcp"}};
    const std::string display_ = ":" + screen_.read_line();
};

TEST_F(Window, OpensOnceForEachUser)
{
    const std::uint16_t port = free_port();
    const auto first = start("a", {"LUMETRA_BACKEND_PORT=" + std::to_string(port)});
    ASSERT_TRUE(finds_windows(1)) << first->errors();
    EXPECT_EQ(http::send({.url = "http://127.0.0.1:" + std::to_string(port) + "/"}).status, 403);

    put_file(folder_ / "b/storage.json", "damaged, but a second start reads nothing");
    EXPECT_EQ(start("b")->wait(), 0);
    EXPECT_FALSE(first->has_ended());
}

TEST_F(Window, ALogoutLosesNoPaidPicture)
{
    support::Studio studio(folder_ / "a");
    studio.server.reset();
    Json slow = support::picture_answer(encode_png(Image(40, 30, 0x336699FF)));
    slow["delayMs"] = 2000;
    studio.services.answer(slow);

    const std::string inspector = "127.0.0.1:" + std::to_string(free_port());
    const auto program = start("a",
        {"WEBKIT_INSPECTOR_HTTP_SERVER=" + inspector,
            "XDG_CONFIG_HOME=" + studio.profile.string() + "-config"});
    std::smatch page; // the window's address, as the inspector lists it
    support::wait_until([&] {
        static const std::regex address(R"((http://[\d.:]+)/\?desktopToken=(\w+))");
        static std::string list;
        try {
            list = http::send({.url = "http://" + inspector + "/"}).body;
        } catch (const http::CallError&) {
            return false;
        }
        return std::regex_search(list, page, address);
    });
    const auto order = std::async(std::launch::async, [&] {
        try {
            http::send({.method = "POST",
                .url = page.str(1) + "/api/generate",
                .headers = {{"x-canvas-desktop-token", page.str(2)}},
                .body = support::Studio::form({{"clientRequestId", "r1"}})});
        } catch (const http::CallError&) {
            // The program may end before it can answer.
        }
    });
    support::wait_until([&] { return studio.services.requests().size() == 1; });
    ::kill(screen_.id(), SIGKILL);
    std::this_thread::sleep_for(std::chrono::milliseconds(700));
    ::kill(program->id(), SIGTERM); // the system's own word comes later
    EXPECT_EQ(program->wait(), 0) << program->errors();
    studio.restart();
    EXPECT_EQ(studio.journal("r1")["outputs"].size(), 1u);
}

TEST_F(Window, APageThatStandsStillCanBeLoadedAnew)
{
    const auto program = start("a");
    ASSERT_TRUE(comes_true("[ -e '" + (folder_ / "a/data/app-data.json").string() + "' ]"))
        << program->errors();
    const std::string page = "$(pgrep -P " + std::to_string(program->id()) + " -f WebKitWebProcess)";
    const std::string question = "xdotool search --onlyvisible --name '^页面没有响应$'";
    const std::string halt = "kill -STOP " + page + " && xdotool mousemove 400 300 click 1";

    ASSERT_TRUE(comes_true(halt));
    ASSERT_TRUE(comes_true(question));
    ASSERT_TRUE(comes_true("kill -CONT " + page));
    EXPECT_TRUE(comes_true("! " + question)) << "It has answered";

    ASSERT_TRUE(comes_true(halt));
    ASSERT_TRUE(comes_true(question + " windowfocus --sync key Tab Return"));
    EXPECT_TRUE(comes_true("grep -q '^State:.[RS]' /proc/" + page + "/status")) << "Another one is there";
    EXPECT_TRUE(comes_true("! " + question));
}

TEST_F(Window, ReachesItsServerPastAProxyForTheOutside)
{
    const auto program = start("a", {"http_proxy=http://127.0.0.1:9", "no_proxy=intranet"});
    // The page's first questions create the user.
    EXPECT_TRUE(comes_true("[ -e '" + (folder_ / "a/data/app-data.json").string() + "' ]"))
        << program->errors();
}

TEST_F(Window, TellsThatTheDataCouldNotBeMoved)
{
    put_file(folder_ / "a/storage.json", R"({"pendingDataRoot": "/nowhere/at/all"})");
    const auto program = start("a");
    EXPECT_TRUE(finds_windows(2)) << "the main window and a message before it";
    EXPECT_THAT(program->errors(), StartsWith("无法移动画布数据"));
}

TEST_F(Window, AStartThatFailsSaysWhyAndLeavesTheFiles)
{
    const http::Server other(0);
    const std::string taken = "LUMETRA_BACKEND_PORT=" + std::to_string(other.port());
    const struct {
        const char *file, *text, *message;
        std::vector<std::string> environment;
    } cases[] = {
        {"storage.json", "[]", "保存位置设置格式无效，原文件已保留", {}},
        {"appearance.json", "[]", "外观设置无法读取，原文件已保留", {}},
        {"appearance.json", "{", "本机数据文件损坏，已停止读取", {}},
        {"updates.json", "1", "更新设置格式无效，原文件已保留", {}},
        {"updates.json", "{}", "端口已被占用", {taken}},
    };
    int number = 0;
    for (const auto& [file, text, message, environment] : cases) {
        const std::string profile = std::to_string(++number);
        put_file(folder_ / profile / file, text);
        const auto program = start(profile, environment);
        EXPECT_EQ(program->wait(), 1) << message;
        EXPECT_THAT(program->errors(), HasSubstr("画布启动失败：" + std::string(message)));
        EXPECT_EQ(file_text(folder_ / profile / file), text);
    }
}

}
