#include <gtest/gtest.h>

#include "base/time.h"
#include "records/journals.h"
#include "records/running.h"
#include "stats/routes.h"
#include "support/canvas_api.h"

namespace {

struct Stats : CanvasApi {
    Stats() { router.add(stats_routes()); }

    Answer ask(const std::string& query = {}) { return read(request("GET", "desktop/stats" + query)); }

    void put_record(const std::string& folder, const Json& record)
    {
        const std::string day = format_log_day(std::chrono::system_clock::now());
        put_file(state.data_root / folder / day / (get_json_str(record, "id") + ".json"),
            json_value_to_string(record));
    }
};

TEST_F(Stats, TheQueryChoosesViewAndDays)
{
    const auto days = [&](const char* query) { return ask(query).body["days"].size(); };
    for (const char* query : {"", "?days=abc", "?days=", "?days=7.0", "?days=+14", "?days=%2B", "?days=%2B-7",
             "?days=9223372036854775808", "?days=14&days=x", "?view=tokens"}) {
        EXPECT_EQ(days(query), 7u) << query;
    }
    for (const char* query : {"?days=14", "?days=%2B14", "?days=014", "?days=8&days=14"}) {
        EXPECT_EQ(days(query), 14u) << query;
    }
    EXPECT_EQ(days("?view=tokens&days=30"), 30u);
    for (const char* query : {"?days=8", "?days=-7", "?days=0", "?days=31"}) {
        EXPECT_EQ(ask(query), refusal(400, "请选择 7、14 或 30 天")) << query;
    }
    for (const char* query : {"?view=Tokens", "?view=", "?view=other&days=8"}) {
        EXPECT_EQ(ask(query), refusal(400, "统计类型无效")) << query;
    }
}

TEST_F(Stats, CallsAreCountedFromTheirFiles)
{
    const std::string id = new_uuid(), now = format_now_rfc3339();
    put_record("call-logs",
        {{"id", id}, {"generationId", id}, {"userId", state.user}, {"modelId", "gpt-image-2"},
            {"mediaKind", "image"}, {"startedAt", now}, {"status", "running"}, {"errors", Json::array()},
            {"attempts", Json::array()}, {"estimatedCostYuan", 0.5}});
    put_record("call-logs", {{"id", new_uuid()}});
    Json images = ask().body;
    EXPECT_EQ(images["total"], 1);
    EXPECT_EQ(images["unreadable"], 1);
    EXPECT_EQ(images["days"][6]["counts"], Json({1}));
    EXPECT_EQ(images["calls"][0]["status"], "interrupted");
    const std::string request = new_uuid();
    Json journal = new_journal(state.user, request);
    journal["generationId"] = id;
    write_new_journal(DataLock(state), resolve_journal_path(state, state.user, request), journal);
    EXPECT_EQ(ask().body["calls"][0]["status"], "interrupted") << "nobody waits for it any more";
    {
        const OrderingRequest order(state, get_json_str(journal, "key"));
        EXPECT_EQ(ask().body["calls"][0]["status"], "running");
    }

    put_data({{"generations",
        {{{"id", id}, {"userId", state.user}, {"status", "success"}, {"resolution", "2K"}}}}});
    images = ask().body;
    EXPECT_EQ(images["calls"],
        Json({{{"id", id}, {"startedAt", now}, {"model", "gpt-image-2"}, {"mode", "文生图"}, {"size", "2K"},
            {"status", "success"}, {"estimatedCostYuan", 0.5}}}));

    put_record("token-usage",
        {{"id", new_uuid()}, {"userId", state.user}, {"modelId", "m"}, {"modelName", "M"}, {"startedAt", now},
            {"durationMs", 1}, {"inputTokens", 2}, {"outputTokens", 3}, {"totalTokens", 5}});
    put_record("token-usage", {{"id", new_uuid()}});
    const Json tokens = ask("?view=tokens").body;
    EXPECT_EQ(tokens["total"]["totalTokens"], 5);
    EXPECT_EQ(tokens["unreadable"], 1);
}

}
