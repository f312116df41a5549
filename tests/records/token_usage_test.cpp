#include "records/token_usage.h"

#include <gtest/gtest.h>

#include "base/time.h"
#include "store/files.h"
#include "support/refusal.h"
#include "support/state.h"

namespace {

struct TokenUsage : testing::Test {
    TestState state;

    /// The record of a call with this answer; null when there is none.
    Json record(const Json& answer, bool hosted = false, std::chrono::milliseconds duration = {})
    {
        const auto folder = state.data_root / "token-usage";
        std::filesystem::remove_all(folder);
        record_token_usage(state, {{"ownerId", "user"}}, {"gpt", hosted, duration}, answer);
        if (!std::filesystem::exists(folder)) return nullptr;
        const std::filesystem::path day = *std::filesystem::directory_iterator(folder);
        const std::filesystem::path file = *std::filesystem::directory_iterator(day);
        Json found = read_json_guarded(file);
        EXPECT_EQ(file.stem(), get_json_str(found, "id"));
        EXPECT_EQ(day.filename(), format_log_day(*parse_rfc3339(get_json_str(found, "startedAt"))));
        return found;
    }
};

TEST_F(TokenUsage, CountsOnlySoundNumbers)
{
    const struct {
        Json usage;
        std::vector<std::uint64_t> counts; // input, cached, output, total
    } cases[] = {
        {{{"input_tokens", 100}, {"output_tokens", 20}, {"total_tokens", 50},
             {"input_tokens_details", {{"cached_tokens", 150}}}},
            {100, 100, 20, 120}},
        {{{"input_tokens", 100}, {"output_tokens", 20}, {"total_tokens", 130}}, {100, 0, 20, 130}},
        {{{"input_tokens", 12.0}, {"output_tokens", -1}, {"total_tokens", "9"}}, {0, 0, 0, 0}},
        {{{"input_tokens", 1ull << 53}, {"output_tokens", (1ull << 53) - 1}, {"total_tokens", 1}},
            {0, 0, (1ull << 53) - 1, (1ull << 53) - 1}},
        {{{"prompt_tokens", 100}, {"completion_tokens", 20}, {"total_tokens", 120},
             {"prompt_tokens_details", {{"cached_tokens", 64}}}, {"input_tokens", 0}, {"output_tokens", 0},
             {"input_tokens_details", nullptr}},
            {100, 64, 20, 120}},
    };
    for (const auto& [usage, counts] : cases) {
        const Json found = record({{"usage", usage}});
        EXPECT_EQ((std::vector<std::uint64_t>{found["inputTokens"], found["cachedInputTokens"],
                      found["outputTokens"], found["totalTokens"]}),
            counts)
            << usage;
    }
}

TEST_F(TokenUsage, OfAStreamStandsInOneOfItsLastEvents)
{
    const Json usage{{"total_tokens", 9}};
    const Json answers[] = {
        {{{"type", "response.created"}, {"response", {{"usage", nullptr}}}},
            {{"type", "response.completed"}, {"response", {{"usage", usage}}}}},
        {{{"choices", {Json::object()}}, {"usage", {{"total_tokens", 3}}}},
            {{"choices", Json::array()}, {"usage", usage}}, {{"choices", Json::array()}, {"usage", nullptr}}},
    };
    for (const Json& events : answers) {
        EXPECT_EQ(record({{"events", events}, {"streamContent", "好"}})["totalTokens"], 9) << events;
    }
}

TEST_F(TokenUsage, RecordsWhoPaysAndWhenTheCallBegan)
{
    const Json own = record({{"usage", Json::object()}}, false, std::chrono::hours(30));
    EXPECT_EQ(own["billingMode"], "byok");
    EXPECT_EQ(own["userId"], "user");
    EXPECT_EQ(own["modelId"], "gpt");
    EXPECT_EQ(own["modelName"], "gpt");
    EXPECT_EQ(own["durationMs"], 30 * 3'600'000);
    EXPECT_TRUE(own.at("costPoints").is_null());
    const auto age = std::chrono::system_clock::now() - *parse_rfc3339(get_json_str(own, "startedAt"));
    EXPECT_NEAR(std::chrono::duration<double>(age).count(), 30 * 3600, 60);

    EXPECT_EQ(record(Json::object()), nullptr);
    const Json hosted = record({{"_billing", {{"costPoints", 7}, {"ledgerTxId", "9"}}}}, true);
    EXPECT_EQ(hosted["billingMode"], "hosted");
    EXPECT_EQ(hosted["costPoints"], 7);
    EXPECT_EQ(hosted["ledgerTxId"], "9");
    EXPECT_EQ(hosted["totalTokens"], 0);
}

TEST_F(TokenUsage, SaysWhenItCannotBeWritten)
{
    put_file(state.data_root / "token-usage", "in the way");
    const std::string refusal
        = refusal_of([&] { record_token_usage(state, nullptr, {"gpt"}, {{"usage", Json::object()}}); });
    EXPECT_TRUE(refusal.starts_with("400  ")) << refusal;
}

}
