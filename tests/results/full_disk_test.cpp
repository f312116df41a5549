#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/small_disk.h"
#include "support/wait.h"

namespace {

using support::wait_until;
using testing::HasSubstr;

TEST(FullDisk, KeepsWhatWasPaidUntilItCanBeWritten)
{
    const support::SmallDisk disk(200);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    support::Studio studio(disk.folder / "profile");
    const auto count_orders = [&] { return studio.services.requests().size(); };
    const auto pending_jobs
        = [&] { return parse_json(studio.server->get("/api/desktop/activity").body)["pendingJobs"]; };
    Json slow = support::picture_answer(encode_png(Image(40, 30, 0x336699FF)));
    slow["delayMs"] = 3000;
    studio.services.answer(slow);
    auto answer = std::async(
        std::launch::async, [&] { return studio.generate({{"clientRequestId", "r1"}, {"quantity", "2"}}); });
    wait_until([&] { return count_orders() == 1; });
    disk.fill();

    const Json waiting = parse_json(answer.get().body);
    EXPECT_EQ(waiting["state"], "pending") << waiting;
    EXPECT_EQ(waiting["outcomeUnknown"], false);
    EXPECT_THAT(get_json_str(waiting, "message"), HasSubstr("磁盘"));
    EXPECT_EQ(pending_jobs(), 1);
    EXPECT_THAT(studio.server->get("/api/generate/progress?clientRequestId=r1").body, HasSubstr("不要退出"));
    EXPECT_THAT(
        studio.server->send("POST", "/api/ai-canvases", Json::object()).body, HasSubstr("磁盘空间不足"));
    EXPECT_EQ(studio.journal("r1")["outputs"], Json::array());

    const http::Answer refused = studio.generate({{"clientRequestId", "r2"}});
    EXPECT_EQ(refused.status, 400);
    EXPECT_THAT(refused.body, HasSubstr("100 MB"));
    EXPECT_TRUE(studio.recover("r2").contains("error"));
    EXPECT_EQ(count_orders(), 1u);

    disk.make_room();
    wait_until([&] { return !studio.journal("r1")["outputs"].empty(); }); // nobody has asked for it
    studio.restart();
    const Json saved = studio.recover("r1");
    EXPECT_EQ(saved["deliveredCount"], 1) << saved;
    EXPECT_THAT(saved["errors"].dump(), HasSubstr("100 MB")) << "the second was not ordered";
    EXPECT_EQ(count_orders(), 1u);
    EXPECT_EQ(pending_jobs(), 0);
}

}
