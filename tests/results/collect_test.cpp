#include "results/collect.h"

#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/journals.h"
#include "support/models.h"

namespace {

void put_model(AppState& state, const support::AiServices& services, const char* id, const char* protocol)
{
    const DataLock lock(state);
    Json document = *load_app_data(lock);
    document["apiSettingsV2"] = make_model_settings(services.origin(), {{id, protocol}});
    save_app_data(lock, std::move(document));
}

/// The user has left the canvas while its pictures were being made.
TEST(CollectedResults, ReachTheHistoryThoughNobodyAsksForThem)
{
    JournalState state;
    support::AiServices services;
    put_model(state, services, "wan", "dashscope-native-image");
    state.put_journal("r", {{"modelId", "wan"}, {"tasks", {{{"index", 0}, {"taskId", "t0"}}}}});
    const auto answer_task = [&](const Json& output) {
        services.answer({{"path", "/api/v1/tasks/t0"}, {"json", {{"output", output}}}});
    };

    answer_task({{"task_status", "RUNNING"}});
    collect_results(state);
    EXPECT_EQ(state.stored("generations").size(), 0u);

    answer_task({{"task_status", "SUCCEEDED"}, {"image_url", services.origin() + "/result.png"}});
    services.answer(
        {{"path", "/result.png"}, {"base64", base64_encode(encode_png(Image(3, 2, 0x336699FF)))}});
    collect_results(state);
    EXPECT_EQ(state.stored("generations").size(), 1u);

    const std::size_t questions = services.requests().size();
    collect_results(state);
    EXPECT_EQ(services.requests().size(), questions);
}

/// An older version has asked for them at a wrong address, or the service didn't know them for a while.
TEST(CollectedResults, AreAskedForOnceMoreWhenTheyWereGivenUp)
{
    JournalState state;
    support::AiServices services;
    put_model(state, services, "mart", "apimart-v1-async-image");
    const auto put_journal = [&](const char* id) {
        const Json task{
            {"index", 0}, {"taskId", id}, {"doubt", "任务不存在"}, {"refusedSince", "2026-01-01T00:00:00Z"}};
        state.put_journal(id, {{"modelId", "mart"}, {"tasks", {task}}});
    };
    put_journal("kept");
    put_journal("gone");
    services.answer({{"path", "/v1/tasks/kept"},
        {"json",
            {{"data",
                {{"status", "completed"},
                    {"result", {{"images", {{{"url", {services.origin() + "/result.png"}}}}}}}}}}}});
    services.answer(
        {{"path", "/result.png"}, {"base64", base64_encode(encode_png(Image(3, 2, 0x336699FF)))}});
    services.answer({{"path", "/v1/tasks/gone"}, {"status", 404}, {"json", {{"message", "没有"}}}});
    collect_results(state);
    EXPECT_EQ(state.stored("generations").size(), 1u);
    EXPECT_EQ(state.stored_journal("gone")["tasks"][0].contains("doubt"), true);

    const std::size_t questions = services.requests().size();
    collect_results(state);
    EXPECT_EQ(services.requests().size(), questions);
}

}
