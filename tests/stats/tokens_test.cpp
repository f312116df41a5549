#include "stats/tokens.h"

#include <gtest/gtest.h>

namespace {

const DayWindow window{"2026-01-30", "2026-01-31"};

Json call(const char* id, const Json& changes = Json::object())
{
    Json record{{"id", id}, {"userId", "u"}, {"modelId", "m"}, {"modelName", "M"},
        {"startedAt", "2026-01-31T00:00:00.000Z"}, {"durationMs", 5}, {"inputTokens", 100},
        {"cachedInputTokens", 40}, {"outputTokens", 20}, {"totalTokens", 120}};
    record.update(changes);
    return record;
}

Json count(const std::vector<Json>& records)
{
    return build_token_usage_stats(records, "u", window);
}

TEST(TokenUsageStats, NothingGivesEmptyDays)
{
    const Json expected = parse_json(R"({"totalRequests":0,"modelCount":0,"cachedInputRate":0.0,
        "total":{"inputTokens":0,"cachedInputTokens":0,"outputTokens":0,"totalTokens":0},"models":[],"calls":[],
        "days":[{"date":"2026-01-30","inputTokens":0,"cachedInputTokens":0,"outputTokens":0,"totalTokens":0},
            {"date":"2026-01-31","inputTokens":0,"cachedInputTokens":0,"outputTokens":0,"totalTokens":0}]})");
    EXPECT_EQ(count({}), expected);
    EXPECT_TRUE(count({})["cachedInputRate"].is_number_float());
    const std::uint64_t most = (std::uint64_t(1) << 53) - 1;
    EXPECT_EQ(count({call("a", {{"userId", "v"}}), call("b", {{"startedAt", "2026-02-01T00:00:00.000Z"}}),
                  call("c", {{"inputTokens", most}, {"totalTokens", most + 20}})}),
        expected);
}

TEST(TokenUsageStats, SumsUpByDayAndModel)
{
    const Json first = call("b", {{"modelName", ""}, {"costPoints", 7}}), second = call("c"),
               other = call("a",
                   {{"modelId", "n"}, {"modelName", "N"}, {"inputTokens", 800}, {"cachedInputTokens", 170},
                       {"totalTokens", 820}, {"startedAt", "2026-01-30T15:59:59.999Z"}});
    EXPECT_EQ(count({first, other, second}),
        parse_json(R"({"totalRequests":3,"modelCount":2,"cachedInputRate":0.25,
            "total":{"inputTokens":1000,"cachedInputTokens":250,"outputTokens":60,"totalTokens":1060},
            "days":[{"date":"2026-01-30","inputTokens":800,"cachedInputTokens":170,"outputTokens":20,
                    "totalTokens":820},
                {"date":"2026-01-31","inputTokens":200,"cachedInputTokens":80,"outputTokens":40,
                    "totalTokens":240}],
            "models":[{"id":"n","label":"N","requests":1,"inputTokens":800,"cachedInputTokens":170,
                    "outputTokens":20,"totalTokens":820},
                {"id":"m","label":"m","requests":2,"inputTokens":200,"cachedInputTokens":80,"outputTokens":40,
                    "totalTokens":240}],
            "calls":[)"
            + json_value_to_string(second) + "," + json_value_to_string(first) + ","
            + json_value_to_string(other) + "]}"));
}

TEST(TokenUsageStats, EqualModelsStandByName)
{
    const Json models = count({call("a", {{"modelId", "1"}, {"modelName", "模型"}}),
        call("b", {{"modelId", "2"}, {"modelName", "a"}}),
        call("c", {{"modelId", "3"}, {"modelName", "B"}})})["models"];
    EXPECT_EQ(models[0]["label"], "B");
    EXPECT_EQ(models[1]["label"], "a");
    EXPECT_EQ(models[2]["label"], "模型");
}

}
