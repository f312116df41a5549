/*
 * Checks how usage records get from disk into the statistics. A window of calendar days picks the
 * folders and places the records, files are read under the data lock, and a validator accepts or
 * refuses each parsed record. The validator for token records also rewrites what it accepts into
 * one form. The tests take these steps one at a time, and the fixture at the end joins reading and
 * parsing on real files.
 */
#include "stats/records.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/errors.h"
#include "support/state.h"

namespace {

using testing::ElementsAre;

constexpr const char* id = "0a000000-0000-4000-8000-00000000000a";

Json call_log(const Json& changes = Json::object())
{
    Json record{{"id", id}, {"startedAt", "2026-01-31T00:00:00.000Z"}, {"errors", Json::array()},
        {"attempts", Json::array()}, {"status", "success"}};
    record.update(changes);
    return record;
}

// Input and output add up to the total, 100 + 20 = 120, so the record is already in the form that
// the validator leaves behind.
Json token_record(const Json& changes = Json::object())
{
    Json record{{"id", id}, {"userId", "u"}, {"modelId", "m"}, {"modelName", ""},
        {"startedAt", "2026-01-31T00:00:00.000Z"}, {"durationMs", 5}, {"inputTokens", 100},
        {"cachedInputTokens", 40}, {"outputTokens", 20}, {"totalTokens", 120}};
    record.update(changes);
    return record;
}

TEST(DayWindow, CountsCalendarDaysInUtcPlus8)
{
    // 16:30 UTC on the 9th is 0:30 on the 10th in UTC+8. Seven days including that one begin on
    // the 4th.
    const DayWindow week = build_day_window(7, *parse_rfc3339("2025-03-09T16:30:00Z"));
    EXPECT_EQ(week.front(), "2025-03-04");
    EXPECT_EQ(week.back(), "2025-03-10");
    // One second before the day changes in UTC+8 it is still March 1, and 29 days before that is
    // January 31.
    EXPECT_EQ(build_day_window(30, *parse_rfc3339("2025-03-01T15:59:59Z")).front(), "2025-01-31");

    const auto place = [&](const char* time) { return find_record_day(week, {{"startedAt", time}}); };
    // The result is the index of the day in the window. 16:30 UTC on the 4th already belongs to
    // the 5th, so it gives 1. 16:00 UTC on the 10th is the first moment after the window.
    EXPECT_EQ(place("2025-03-04T23:30:00+08:00"), 0u);
    EXPECT_EQ(place("2025-03-04T16:30:00.123456789Z"), 1u);
    EXPECT_EQ(place("2025-03-10T16:00:00Z"), std::nullopt);
    EXPECT_EQ(place("2025-03-03T15:59:59Z"), std::nullopt);
    EXPECT_EQ(place("2025-02-30T00:00:00Z"), std::nullopt);
    EXPECT_EQ(place("2025-03-05"), std::nullopt);
}

TEST(UsageRecords, ACallLogNeedsWhatTheProgramWrites)
{
    // For a call log only the kind of value matters in some fields: an empty id and an odd time
    // pass, null or a number does not. The status must be a known one, and a single bad url spoils
    // the whole list of attempts.
    const struct {
        Json changes;
        bool sound;
    } cases[] = {
        {Json::object(), true},
        {{{"id", ""}, {"startedAt", "odd"}}, true},
        {{{"attempts", {{{"url", "https://a"}}}}}, true},
        {{{"id", 5}}, false},
        {{{"startedAt", nullptr}}, false},
        {{{"errors", nullptr}}, false},
        {{{"attempts", nullptr}}, false},
        {{{"attempts", {"https://a"}}}, false},
        {{{"attempts", {{{"url", "https://a"}}, {{"url", 7}}}}}, false},
        {{{"status", "done"}}, false},
        {{{"status", nullptr}}, false},
    };
    for (const auto& [changes, sound] : cases) {
        Json record = call_log(changes);
        EXPECT_EQ(validate_call_log_record(record, id), sound) << changes;
    }
    Json text = "text";
    EXPECT_FALSE(validate_call_log_record(text, id));
}

TEST(UsageRecords, ATokenRecordNeedsExactCounters)
{
    // 2^53 - 1 is the greatest counter allowed. Whole numbers written as 10.0 or 1e1 are parsed as
    // floating point and refused.
    const std::uint64_t most = (std::uint64_t(1) << 53) - 1;
    const struct {
        Json changes;
        bool sound;
    } cases[] = {
        {Json::object(), true},
        {parse_json(R"({"durationMs":9007199254740991})"), true},
        {{{"inputTokens", most + 1}}, false},
        {{{"inputTokens", 10.0}}, false},
        {parse_json(R"({"outputTokens":1e1})"), false},
        {{{"totalTokens", -1}}, false},
        {{{"durationMs", "10"}}, false},
        {{{"id", "0A000000-0000-4000-8000-00000000000A"}}, false},
        {{{"userId", ""}}, false},
        {{{"userId", std::string(160, 'u')}}, true},
        {{{"userId", std::string(161, 'u')}}, false},
        {{{"modelId", ""}}, false},
        {{{"modelId", std::string(201, 'm')}}, false},
        {{{"modelName", nullptr}}, false},
        {{{"modelName", std::string(200, 'n')}}, true},
        {{{"modelName", std::string(198, 'n') + "名"}}, false},
        {{{"startedAt", "2026-02-30T00:00:00Z"}}, false},
    };
    for (const auto& [changes, sound] : cases) {
        // The validator may change its argument, so each case gets a record of its own.
        Json record = token_record(changes);
        EXPECT_EQ(validate_token_usage_record(record, id), sound) << changes;
    }
}

TEST(UsageRecords, ATokenRecordIsBroughtIntoOneForm)
{
    // Cached tokens cannot exceed the input, so 900 becomes 100, and an unusable value becomes 0
    // instead of failing the record. The total is raised to at least input plus output: 3 becomes
    // 120, but 500 stays.
    const struct {
        Json cached, total;
        std::uint64_t shown_cached, shown_total;
    } cases[] = {
        {900, 3, 100, 120},
        {nullptr, 500, 0, 500},
        {5.0, 120, 0, 120},
        {-1, 120, 0, 120},
    };
    for (const auto& [cached, total, shown_cached, shown_total] : cases) {
        // The time is brought to UTC and cut to milliseconds, not rounded: .98765 becomes .987. A
        // field that the validator does not know must survive.
        Json record = token_record({{"cachedInputTokens", cached}, {"totalTokens", total},
            {"startedAt", "2026-01-31T08:00:00.98765+08:00"}, {"ledgerTxId", "kept"}});
        ASSERT_TRUE(validate_token_usage_record(record, id));
        EXPECT_EQ(record,
            token_record({{"cachedInputTokens", shown_cached}, {"totalTokens", shown_total},
                {"startedAt", "2026-01-31T00:00:00.987Z"}, {"ledgerTxId", "kept"}}));
    }
}

struct RecordFiles : testing::Test {
    TestState state;
    const DayWindow window{"2026-01-30", "2026-01-31"};

    void put(const std::string& name, const std::string& text)
    {
        put_file(state.data_root / "call-logs" / name, text);
    }
    UsageRecords read()
    {
        // The lock is a temporary, held only while the files are read. Parsing works on the texts
        // in memory after it is released.
        const auto files = read_record_texts(DataLock(state), "call-logs", window);
        return parse_records(files, validate_call_log_record);
    }
};

TEST_F(RecordFiles, OnlyThoseNamedByAnIdCount)
{
    // A folder that does not exist yet means no records, not an error.
    EXPECT_TRUE(read().records.empty());
    const std::string sound = json_value_to_string(call_log());
    // A sound file in the folder of the 29th is outside the window and must not appear.
    put("2026-01-29/" + std::string(id) + ".json", sound);
    // The three bytes in front are a UTF-8 byte order mark, which must not make the file
    // unreadable.
    put("2026-01-30/" + std::string(id) + ".json", "\xEF\xBB\xBF" + sound);
    put("2026-01-31/0A000000-0000-4000-8000-00000000000B.json", sound);
    // Files with names like these are passed over in silence. They hold broken JSON, so opening
    // one would raise the count of unreadable files.
    for (const char* name : {"notes.json", "abc.json", "0a0000000000400080000000000000aa.json",
             "0a000000-0000-4000-8000-00000000000c.json.tmp", "0a000000-0000-4000-8000-00000000000c"}) {
        put("2026-01-31/" + std::string(name), "{");
    }
    // Three entries with proper names give no record: broken JSON, an object without the needed
    // fields, and a directory. They make up the 3 below.
    put("2026-01-31/0a000000-0000-4000-8000-00000000000d.json", "{");
    put("2026-01-31/0a000000-0000-4000-8000-00000000000e.json", "{}");
    std::filesystem::create_directory(
        state.data_root / "call-logs/2026-01-31/0a000000-0000-4000-8000-00000000000f.json");
    const UsageRecords usage = read();
    EXPECT_THAT(usage.records, ElementsAre(call_log(), call_log()));
    EXPECT_EQ(usage.unreadable, 3u);
}

TEST_F(RecordFiles, ALinkOrAnUnusableFolderFailsTheRequest)
{
    put("2026-01-30/" + std::string(id) + ".json", json_value_to_string(call_log()));
    // The link leads to a sound file in the same folder, so it is refused for being a link and not
    // for where it leads.
    std::filesystem::create_symlink(state.data_root / "call-logs/2026-01-30" / (std::string(id) + ".json"),
        state.data_root / "call-logs/2026-01-30/0a000000-0000-4000-8000-00000000000b.json");
    EXPECT_THAT(error_of([&] { read(); }), testing::StartsWith("数据路径不能包含链接："));
    // The link has to go first, or it would cause the next error too. Then a plain file stands
    // where the folder of a day is expected.
    std::filesystem::remove_all(state.data_root / "call-logs/2026-01-30");
    put("2026-01-31", "a file");
    EXPECT_NE(error_of([&] { read(); }), "");
}

}
