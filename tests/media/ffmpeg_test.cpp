#include "media/ffmpeg.h"

#include <csignal>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "support/errors.h"
#include "support/folder.h"
#include "support/state.h"

namespace {

using namespace std::chrono_literals;

/// A shell script in place of ffmpeg.
struct RunFfmpeg : testing::Test {
    std::string run(const std::string& script, const std::function<bool()>& cancelled = {},
        std::chrono::milliseconds limit = 60s)
    {
        put_file(folder / "tool", "#!/bin/sh\n" + script);
        std::filesystem::permissions(folder / "tool", std::filesystem::perms::owner_all);
        return error_of([&] { run_ffmpeg(folder / "tool", {"a b", folder.path()}, cancelled, limit); });
    }

    /// True once the process whose number stands in "id" is gone.
    bool has_ended() const { return ::kill(std::stoi(file_text(folder / "id")), 0) != 0; }

    const TemporaryFolder folder;
};

TEST_F(RunFfmpeg, TellsWhatWentWrong)
{
    std::string long_text = "音视频处理失败：";
    for (int i = 0; i < 1000; ++i) long_text += "声";
    const struct {
        const char* script;
        std::string error;
    } cases[] = {
        {"echo harmless >&2", ""},
        {"test \"$1\" = 'a b'", ""},
        {"exit 3", "音视频处理失败："},
        {"printf ' a\\377b\\n' >&2; exit 1", "音视频处理失败： a\uFFFDb\n"},
        {"yes 声 | head -5000 | tr -d '\\n' >&2; exit 1", long_text},
        {"kill -9 $$", "音视频处理失败："},
        {"yes | head -1000000; yes | head -1000000 >&2", ""},
        {"exec >&- 2>&-; sleep 0.1; exit 1", "音视频处理失败："},
    };
    for (const auto& [script, error] : cases) EXPECT_EQ(run(script), error) << script;
    EXPECT_EQ(error_of([&] { run_ffmpeg(folder / "nothing", {}); }), "文件或文件夹不存在");
}

TEST_F(RunFfmpeg, KillsWhatTakesTooLongOrHasNoUse)
{
    const std::string endless = "echo $$ > \"$2/id\"; exec sleep 100";
    EXPECT_EQ(run(endless, {}, 300ms), "音视频处理超时");
    EXPECT_TRUE(has_ended());
    const auto started = [&] { return !file_text(folder / "id").empty(); };
    std::filesystem::remove(folder / "id");
    EXPECT_EQ(run(endless, started), "请求已取消");
    EXPECT_TRUE(has_ended());
}

TEST_F(RunFfmpeg, StartsWithoutOpenFilesAndBlockedSignals)
{
    const int inherited = ::open((folder / "inherited").c_str(), O_CREAT | O_RDWR, 0600);
    sigset_t blocked, before;
    ::sigemptyset(&blocked);
    ::sigaddset(&blocked, SIGTERM);
    ::pthread_sigmask(SIG_BLOCK, &blocked, &before);
    const std::string error
        = run("cd \"$2\"; ls -l /proc/$$/fd > files; grep SigBlk /proc/self/status > signals");
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    ::close(inherited);
    EXPECT_EQ(error, "");
    EXPECT_THAT(file_text(folder / "files"),
        testing::AllOf(testing::HasSubstr("pipe:"), testing::Not(testing::HasSubstr("inherited"))));
    EXPECT_EQ(file_text(folder / "signals"), "SigBlk:\t0000000000000000\n");
}

TEST(MediaWorkDir, IsNewAndRemovedWithItsContent)
{
    TestState state;
    std::filesystem::path kept;
    {
        const MediaWorkDir one = create_media_work_dir(state), other = create_media_work_dir(state);
        EXPECT_NE(one / "a", other / "a");
        kept = one / "a";
        put_file(kept, "a");
        EXPECT_EQ(kept.parent_path().parent_path(), state.data_root / "media-temp");
    }
    EXPECT_TRUE(std::filesystem::is_empty(state.data_root / "media-temp"));
}

}
