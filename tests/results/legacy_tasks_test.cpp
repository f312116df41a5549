#include "results/legacy_tasks.h"

#include <gtest/gtest.h>

#include "results/find_journal.h"
#include "results/recover.h"
#include "support/journals.h"
#include "support/refusal.h"

namespace {

class LegacyTasks : public testing::Test {
protected:
    void put_list(const Json& changes)
    {
        Json entry{{"id", "old-1"}, {"userId", state.user}, {"taskIds", {"a", "", 5, "b"}}, {"modelId", "h3"},
            {"submittedAt", "2025-01-01T00:00:00.000Z"}, {"generationId", generation}};
        entry.update(changes);
        write_json_file(
            state.data_root / "minimax-h3-recovery-tasks.json", {{"tasks", Json::array({entry})}});
    }

    JournalState state;
    const std::string generation = new_uuid();
};

TEST_F(LegacyTasks, BecomeJournalsOnce)
{
    EXPECT_FALSE(find_recovery_journal(state, state.user, "old-1"));
    put_list({{"userId", "somebody"}});
    EXPECT_FALSE(find_recovery_journal(state, state.user, "old-1"));

    put_list(Json::object());
    const Json journal = find_recovery_journal(state, state.user, "old-1").value();
    EXPECT_TRUE(
        json_equal(journal["tasks"], {{{"index", 0u}, {"taskId", "a"}}, {{"index", 3u}, {"taskId", "b"}}}));
    EXPECT_EQ(journal["state"], "ready");
    EXPECT_EQ(journal["outcomeUnknown"], false);
    EXPECT_TRUE(json_equal(state.stored_journal("old-1"), journal));
    EXPECT_TRUE(
        json_equal(*find_journal_of_work(state, {{"id", generation}, {"userId", state.user}}), journal));
}

TEST_F(LegacyTasks, KnowWhatTheHistoryHas)
{
    put_list({{"state", "completed"}});
    const auto find = [&] { find_recovery_journal(state, state.user, "old-1"); };
    EXPECT_EQ(refusal_of(find), "404  该任务已经完成，历史记录已删除；不会再次扣费");
    put_list({{"generationId", "17"}});
    EXPECT_EQ(refusal_of(find), "400  旧视频任务编号无效，原记录已保留");
    EXPECT_TRUE(state.stored_journal("old-1").is_null());

    const auto video = [&](int place) {
        return Json{{"generationId", generation}, {"kind", "output"}, {"mimeType", "video/mp4"},
            {"sortOrder", place}};
    };
    state.put_history(Json::array({{{"id", generation}, {"userId", state.user}}}), {video(1), video(3)});
    put_list({{"state", "completed"}});
    const Json journal = find_recovery_journal(state, state.user, "old-1").value();
    EXPECT_EQ(journal["state"], "finalized");
    EXPECT_EQ(journal["historySaved"], true);
    ASSERT_EQ(journal["outputs"].size(), 2u);
    EXPECT_EQ(journal["outputs"][1]["index"], 1);
}

TEST(JournalsByGeneration, DamagedOnesAreToldUnlessTheMatchCameFirst)
{
    JournalState state;
    const Json journal = state.put_journal("r");
    const Json generation{{"id", journal["generationId"]}, {"userId", state.user}};
    const auto folder = state.data_root / "image-generation-journals";
    put_file(folder / "0000.json", "not a journal's name");
    EXPECT_TRUE(json_equal(*find_journal_of_work(state, generation), journal));
    EXPECT_FALSE(find_journal_of_work(state, {{"id", new_uuid()}, {"userId", state.user}}));

    put_file(folder / (std::string(64, 'f') + ".json"), "{");
    EXPECT_TRUE(find_journal_of_work(state, generation));
    EXPECT_TRUE(refusal_of([&] {
        find_journal_of_work(state, {{"id", new_uuid()}, {"userId", state.user}});
    }).starts_with("400  "));
}

}
