/*
 * Lays out job records and journals in a temporary data folder and checks how many of them
 * get_activity reports as pending, next to the number of active requests. The handler is called
 * directly, without the guard, so the request count is just what the test has put into the state.
 * The records are read from disk at each call: a file that is repaired between two calls changes
 * the next answer.
 */
#include "server/activity.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "support/request.h"
#include "support/state.h"

namespace {

std::string activity(AppState& state)
{
    const auto response = get_activity(state, support::make_request("GET", "/api/desktop/activity"));
    return std::to_string(response.status) + " " + std::get<std::string>(response.body);
}

TEST(Activity, CountsUnfinishedWork)
{
    TestState state;
    state.active_requests = 2;
    // The data folder holds no records yet, so only the request count shows.
    EXPECT_EQ(activity(state), R"(200 {"activeRequests":2,"pendingJobs":0})");

    // The canvas has a file and a folder of the same name. Records of work lie in subfolders of
    // the folder.
    const auto canvas = state.data_root / "ai-canvases" / "0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d";
    put_file(canvas.string() + ".json", "{broken, but no record of work");
    put_file(canvas / "jobs/running.json", R"({"status":"running"})");
    put_file(canvas / "jobs/done.json", R"({"status":3,"phase":"failed"})");
    put_file(canvas / "jobs/a.lock", "{");
    put_file(canvas / "jobs/note.txt", "{");
    put_file(canvas / "jobs/.lock", "a name without an extension");
    put_file(canvas / "outpaint/odd.json", R"({"status":"Completed"})");
    put_file(canvas / "dataflow-jobs/cut-off.json", R"({"status":"running"})");
    // The link leads to the same canvas, so following it would meet the same records a second
    // time.
    std::filesystem::create_directory_symlink(canvas, state.data_root / "ai-canvases/link");
    put_file(state.data_root / "image-generation-journals/saved.json",
        R"({"state":"finalized","historySaved":true})");
    // Differs from saved.json only in that historySaved is a string instead of true.
    put_file(state.data_root / "image-generation-journals/text.json",
        R"({"state":"finalized","historySaved":"true"})");
    put_file(state.data_root / "video-generation-journals/running.json", R"({"state":"running"})");
    EXPECT_EQ(activity(state), R"(200 {"activeRequests":2,"pendingJobs":5})");
}

TEST(Activity, PassesOverADamagedRecordOfACanvasAndNamesItOnce)
{
    TestState state;
    const auto file = state.data_root / "ai-canvases/c/jobs/a.json";
    put_file(file, "{");
    put_file(state.data_root / "ai-canvases/c/outpaint/b.json", R"({"status":"running"})");
    testing::internal::CaptureStderr();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(activity(state), R"(200 {"activeRequests":0,"pendingJobs":1})");
    // Two calls have met the damaged file, yet the text may hold only one line: its first line
    // break is also its last character.
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(log.starts_with("任务记录 " + file.string() + " 已损坏：")) << log;
    EXPECT_EQ(log.find('\n'), log.size() - 1) << log;
    // A record that can be read but has no status counts as unfinished, so the sum rises from 1 to
    // 2.
    put_file(file, "{}");
    EXPECT_EQ(activity(state), R"(200 {"activeRequests":0,"pendingJobs":2})");
}

TEST(Activity, LeavesOutWhatNobodyWorksOn)
{
    // Damaged journals add nothing to the count, and neither do conflict copies, although their
    // status is "running".
    TestState state;
    for (const char* file : {"video-generation-journals/a.json", "image-generation-journals/a.json"})
        put_file(state.data_root / file, "{");
    // Left behind by a program that synchronises the folder.
    for (const char* file : {"image-generation-journals/b.sync-conflict-20260101-120000-ABCDEFG.json",
             "ai-canvases/c/jobs/b (冲突副本).json"})
        put_file(state.data_root / file, R"({"status":"running"})");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(activity(state), R"(200 {"activeRequests":0,"pendingJobs":0})");
}

}
