#include "media/tools.h"

#include <gtest/gtest.h>

#include "base/hash.h"
#include "support/listener.h"
#include "support/media.h"
#include "support/refusal.h"
#include "support/small_disk.h"
#include "support/state.h"

namespace {

namespace fs = std::filesystem;

const std::string program = "#!/bin/sh\nexit 0\n";

const char* const missing
    = "503 MEDIA_TOOLS_REQUIRED 首次使用正在下载音视频工具，请等待下载完成后重试；可在媒体工具中查看进度";
const char* const damaged = "503 MEDIA_TOOLS_REQUIRED 媒体工具校验失败，请在媒体工具中重试下载";

struct MediaToolsTest : testing::Test {
    ~MediaToolsTest() { unsetenv("LUMETRA_MEDIA_MANIFEST"); }

    void use_manifest(const Json& changes)
    {
        Json manifest{{"release", "r"}, {"platform", "p"}, {"executable", "tool"}, {"bytes", program.size()},
            {"sha256", sha256_hex(program)}};
        manifest.update(changes);
        put_file(state.folder / "manifest.json", manifest.dump());
        setenv("LUMETRA_MEDIA_MANIFEST", (state.folder / "manifest.json").c_str(), 1);
    }

    std::string ensure()
    {
        return refusal_of([&] { ensure_media_tools(state); });
    }

    TestState state;
};

TEST_F(MediaToolsTest, AreInstalledAtTheirFirstUse)
{
    const auto size = fs::file_size("/usr/bin/ffmpeg");
    EXPECT_EQ(describe_media_tools(state),
        (Json{{"status", "missing"}, {"ready", false}, {"receivedBytes", 0}, {"totalBytes", size},
            {"progress", 0.0}, {"error", nullptr}, {"version", "b6.1.1"}}));
    const fs::path tool = state.data_root / "media-tools/b6.1.1-linux-x64/ffmpeg";
    EXPECT_EQ(ensure_media_tools(state), tool);
    const Json ready{{"status", "ready"}, {"ready", true}, {"receivedBytes", size}, {"totalBytes", size},
        {"progress", 1.0}, {"error", nullptr}, {"version", "b6.1.1"}};
    EXPECT_EQ(describe_media_tools(state), ready);
    EXPECT_EQ(std::system((tool.string() + " -version > /dev/null").c_str()), 0);

    TestState restarted;
    restarted.data_root = state.data_root;
    EXPECT_EQ(describe_media_tools(restarted), ready);
}

TEST_F(MediaToolsTest, FollowTheSystemsOwnAtOnce)
{
    const fs::path system = state.folder / "usr/ffmpeg", tool = state.data_root / "media-tools/r-p/tool";
    use_manifest({{"url", "file://" + system.string()}});
    for (const std::string& version : {program, program + "# updated"}) {
        put_file(system, version);
        EXPECT_EQ(find_media_tools(state), tool);
        EXPECT_EQ(file_text(tool), version);
        put_file(tool, "damaged");
        EXPECT_EQ(ensure_media_tools(state), tool);
        EXPECT_EQ(file_text(tool), version);
    }
}

TEST_F(MediaToolsTest, TheSystemsOwnRunsWhereTheDiskOfTheDataLetsNoProgramRun)
{
    const support::SmallDisk disk(10);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    disk.forbid_programs();
    state.data_root = disk.folder.path();
    const fs::path system = state.folder / "the system's";
    put_file(system, program);
    use_manifest({{"url", "file://" + (state.folder / "the%20system's").string()}});
    EXPECT_EQ(ensure_media_tools(state), system);
    EXPECT_EQ(find_media_tools(state), system);
}

TEST_F(MediaToolsTest, AnotherFileInThePlaceOfADownloadIsRefused)
{
    use_manifest({{"url", "http://127.0.0.1:1/"}});
    put_file(state.data_root / "media-tools/r-p/tool", "another");
    EXPECT_EQ(find_media_tools(state), std::nullopt);
    EXPECT_EQ(ensure(), damaged);
    EXPECT_EQ(describe_media_tools(state)["error"], "媒体工具文件大小校验失败，请重新下载");
    unsetenv("LUMETRA_MEDIA_MANIFEST");

    const fs::path tool = state.data_root / "media-tools/b6.1.1-linux-x64/ffmpeg";
    fs::create_directories(tool);
    EXPECT_EQ(ensure(), damaged);
    support::install_media_tools(state);
    EXPECT_EQ(describe_media_tools(state)["error"], "媒体工具下载失败：媒体缓存包含异常文件");
}

TEST_F(MediaToolsTest, OnlyTheRightDownloadIsInstalled)
{
    const auto answer = [](const std::string& head, const std::string& body) {
        return "HTTP/1.1 " + head + "\r\nConnection: close\r\n\r\n" + body;
    };
    const std::string length = "200 OK\r\nContent-Length: ";
    const struct {
        std::string answer;
        const char* error; // behind "媒体工具下载失败："
    } cases[] = {
        {answer("200 OK", program), nullptr},
        {answer(length + std::to_string(program.size()), program), nullptr},
        {answer("200 OK", program + " "), "媒体工具下载大小超出固定版本"},
        {answer("200 OK", program.substr(1)), "媒体工具 SHA-256 校验失败，未安装或执行下载文件"},
        {answer("200 OK", std::string(program.size(), 'x')),
            "媒体工具 SHA-256 校验失败，未安装或执行下载文件"},
        {answer(length + "5", "12345"), "媒体工具下载长度校验失败"},
        {answer(length + std::to_string(program.size()), "#!"), "媒体工具下载中断: "},
        {answer("404 Not Found", program), "FFmpeg 下载服务器返回错误: HTTP 404"},
        {"", "无法连接固定的 FFmpeg 下载地址: "},
    };
    for (const auto& [text, error] : cases) {
        const support::Listener server([&](int client) {
            char request[4096];
            ASSERT_GT(::recv(client, request, sizeof request, 0), 0);
            ::send(client, text.data(), text.size(), MSG_NOSIGNAL);
        });
        use_manifest({{"url", server.url + "/tool"}});
        const fs::path folder = state.data_root / "media-tools/r-p";
        fs::remove_all(folder);
        EXPECT_EQ(ensure(), missing);
        support::wait_for_media_tools(state);

        const Json status = describe_media_tools(state);
        if (error) {
            EXPECT_EQ(status["status"], "error");
            const std::string expected = "媒体工具下载失败：" + std::string(error);
            EXPECT_EQ(get_json_str(status, "error").substr(0, expected.size()), expected);
            EXPECT_TRUE(fs::is_empty(folder));
        } else {
            EXPECT_EQ(status["error"], nullptr);
            EXPECT_EQ(ensure(), "");
            EXPECT_EQ(std::system((folder / "tool").c_str()), 0);
        }
    }
}

TEST_F(MediaToolsTest, TheManifestIsReadEachTime)
{
    const std::string nowhere = "file:///nowhere/ffmpeg";
    use_manifest({{"url", nowhere}});
    support::install_media_tools(state);
    Json status = describe_media_tools(state);
    EXPECT_EQ(status["totalBytes"], 0);
    EXPECT_EQ(status["progress"], 0.0);
    EXPECT_TRUE(
        get_json_str(status, "error").starts_with("媒体工具下载失败：本机没有安装 ffmpeg，请先运行："));

    put_file(state.folder / "new tool", program + "# a longer one");
    use_manifest({{"url", "file://" + (state.folder / "new%20tool").string()}, {"release", "2"}});
    EXPECT_EQ(describe_media_tools(state)["version"], "2");
    support::install_media_tools(state);
    EXPECT_EQ(ensure(), "");

    use_manifest({{"url", "http://127.0.0.1:1/"}, {"bytes", "17"}});
    EXPECT_EQ(ensure(), "400  参数 bytes 无效");
}

}
