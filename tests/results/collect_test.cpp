#include "results/collect.h"

#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/journals.h"
#include "support/models.h"
#include "support/wait.h"

namespace {

/// The user has left the canvas while his pictures are made, each in a task of its own.
struct CollectedResults : testing::Test {
    CollectedResults()
    {
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        document["apiSettingsV2"]
            = make_model_settings(services.origin(), {{"wan", "dashscope-native-image"}});
        save_app_data(lock, std::move(document));
    }

    void put_tasks(const std::string& request_id, const std::vector<std::string>& ids)
    {
        Json tasks = Json::array();
        for (const std::string& id : ids) tasks.push_back({{"index", tasks.size()}, {"taskId", id}});
        state.put_journal(request_id, {{"modelId", "wan"}, {"quantity", ids.size()}, {"tasks", tasks}});
    }

    void answer_task(const std::string& id, const Json& output, int delay_ms = 0)
    {
        services.answer(
            {{"path", "/api/v1/tasks/" + id}, {"delayMs", delay_ms}, {"json", {{"output", output}}}});
    }

    void deliver_task(const std::string& id, int delay_ms = 0)
    {
        const std::string path = "/" + id + ".png";
        answer_task(id, {{"task_status", "SUCCEEDED"}, {"image_url", services.origin() + path}}, delay_ms);
        services.answer({{"path", path}, {"base64", base64_encode(encode_png(Image(3, 2, 0x336699FF)))}});
    }

    support::AiServices services;
    JournalState state;
};

const Json running{{"task_status", "RUNNING"}};

TEST_F(CollectedResults, ReachTheHistoryThoughNobodyAsksForThem)
{
    put_tasks("r", {"t0", "t1"});
    answer_task("t0", running);
    answer_task("t1", running);
    collect_results(state);
    EXPECT_EQ(state.stored("generations").size(), 0u);

    deliver_task("t0");
    answer_task("t1", running);
    collect_results(state);
    EXPECT_EQ(state.stored("assets").size(), 1u);

    deliver_task("t1");
    collect_results(state);
    EXPECT_EQ(state.stored("assets").size(), 2u) << "the work was in the history before";

    const std::size_t questions = services.requests().size();
    collect_results(state);
    EXPECT_EQ(services.requests().size(), questions);
}

TEST_F(CollectedResults, DoNotWaitForASilentService)
{
    put_tasks("silent", {"t0"});
    put_tasks("other", {"t1"});
    deliver_task("t0", 2000);
    deliver_task("t1");
    const std::chrono::milliseconds patience(300);
    for (int i = 0; i < 2; ++i) {
        collect_results(state, {}, patience);
        EXPECT_EQ(state.stored("generations").size(), 1u);
    }
    support::wait_until([&] { return state.stored("generations").size() == 2; });
    EXPECT_EQ(services.requests().size(), 4u) << "nobody is asked twice at a time";
}

/// An older version has asked for them at a wrong address, or the service didn't know them for a while.
TEST_F(CollectedResults, AreAskedForOnceMoreWhenTheyWereGivenUp)
{
    for (const char* id : {"kept", "gone"}) {
        const Json task{
            {"index", 0}, {"taskId", id}, {"doubt", "任务不存在"}, {"refusedSince", "2026-01-01T00:00:00Z"}};
        state.put_journal(id, {{"modelId", "wan"}, {"tasks", {task}}});
    }
    deliver_task("kept");
    services.answer({{"path", "/api/v1/tasks/gone"}, {"status", 404}, {"json", {{"message", "没有"}}}});
    collect_results(state);
    EXPECT_EQ(state.stored("generations").size(), 1u);
    EXPECT_TRUE(state.stored_journal("gone")["tasks"][0].contains("doubt"));

    const std::size_t questions = services.requests().size();
    collect_results(state);
    EXPECT_EQ(services.requests().size(), questions);
}

}
