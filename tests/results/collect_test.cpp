#include "results/collect.h"

#include <gtest/gtest.h>

#include "support/generation.h"
#include "support/journals.h"
#include "support/models.h"

namespace {

/// The user has left the canvas while its pictures were being made.
TEST(CollectedResults, ReachTheHistoryThoughNobodyAsksForThem)
{
    JournalState state;
    support::AiServices services;
    {
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        document["apiSettingsV2"]
            = make_model_settings(services.origin(), {{"wan", "dashscope-native-image"}});
        save_app_data(lock, std::move(document));
    }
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

}
