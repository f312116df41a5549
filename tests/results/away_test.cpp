#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/small_disk.h"
#include "support/wait.h"

namespace {

using support::wait_until;
using testing::HasSubstr;

/// A studio whose data lies on a share.
struct AwayFolder : testing::Test {
    void SetUp() override
    {
        if (!share.is_there) GTEST_SKIP() << "this user cannot mount anything";
        Json slow = support::picture_answer(encode_png(Image(40, 30, 0x336699FF)));
        slow.update({{"delayMs", 600}, {"times", 100}});
        studio.services.answer(slow);
    }

    auto order(const std::string& id)
    {
        return std::async(std::launch::async,
            [this, id] { return parse_json(studio.generate({{"clientRequestId", id}}).body); });
    }
    std::size_t count_orders() { return studio.services.requests().size(); }

    support::Studio studio;
    support::Share share{studio.server->data_root()};
};

TEST_F(AwayFolder, KeepsWhatWasPaidUntilItIsBack)
{
    studio.restart();
    auto answer = order("r1");
    wait_until([&] { return count_orders() == 1; });
    share.go_away();
    const Json waiting = answer.get();
    EXPECT_EQ(waiting["state"], "pending") << waiting;
    EXPECT_EQ(waiting["outcomeUnknown"], false);
    EXPECT_EQ(studio.recover("r1")["state"], "pending");
    EXPECT_THAT(studio.progress("r1").dump(), HasSubstr("不要退出"));
    EXPECT_TRUE(studio.recover("r2").contains("error"));

    share.come_back();
    wait_until([&] { return !studio.journal("r1")["outputs"].empty(); }); // nobody has asked for it
    studio.restart();
    const Json saved = studio.recover("r1");
    EXPECT_EQ(saved["deliveredCount"], 1) << saved;
    EXPECT_EQ(count_orders(), 1u);
    EXPECT_EQ(parse_json(studio.server->get("/api/desktop/activity").body)["pendingJobs"], 0);
}

TEST_F(AwayFolder, LosesNothingInShortOutages)
{
    studio.restart();
    std::vector<std::future<Json>> answers;
    constexpr int count = 12;
    for (int i = 0; i < count; ++i) {
        answers.push_back(order("r" + std::to_string(i)));
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (i % 3 != 2) continue;
        share.go_away();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        share.come_back();
    }
    std::size_t paid = 0;
    for (int i = 0; i < count; ++i) {
        const Json first = answers[i].get();
        const std::string id = "r" + std::to_string(i);
        Json last;
        wait_until([&] {
            last = studio.recover(id);
            return last.value("state", "") != "pending";
        });
        // The outage came before the order.
        const bool was_refused = last.contains("error") || last["generation"]["status"] == "failed";
        EXPECT_TRUE(was_refused || last["generation"]["assets"].size() == 1) << id << first << last;
        EXPECT_TRUE(was_refused || last["generation"]["status"] == "success") << last;
        paid += !was_refused;
    }
    EXPECT_EQ(count_orders(), paid);
    EXPECT_GT(paid, 0u);
}

TEST_F(AwayFolder, IsNotBegunAnew)
{
    studio.restart();
    const std::string before = studio.server->get("/api/ai-canvases").body;
    share.go_away();
    const auto folder = studio.server->data_root();
    for (const char* path : {"/api/ai-canvases", "/api/history", "/api/admin/v2/settings"}) {
        const http::Answer away = studio.server->get(path);
        EXPECT_GE(away.status, 400) << path;
        EXPECT_THAT(away.body, HasSubstr("找不到画布数据目录 " + folder.string())) << path;
    }
    EXPECT_GE(studio.server->send("POST", "/api/ai-canvases", Json::object()).status, 400);
    share.come_back();
    EXPECT_EQ(studio.server->get("/api/ai-canvases").body, before);

    std::filesystem::remove(folder / "app-data.json");
    EXPECT_EQ(studio.server->get("/api/ai-canvases").body, before);
    EXPECT_THAT(file_text(folder / "app-data.json"), HasSubstr("painter")) << "from its last good copy";
}

}
