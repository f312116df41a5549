#include <gtest/gtest.h>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"

namespace {

using namespace std::chrono_literals;

TEST(Time, StampsHaveOneFormAndCutMilliseconds)
{
    const auto time = std::chrono::sys_days{std::chrono::year{2026} / 3 / 9} + 4h + 5min + 12s + 999600us;
    EXPECT_EQ(format_utc_rfc3339_millis(time), "2026-03-09T04:05:12.999Z");
    EXPECT_EQ(format_log_day(time + 12h), "2026-03-10");
    EXPECT_EQ(parse_rfc3339("2026-03-09T04:05:12.9996Z"), time);
    EXPECT_EQ(parse_rfc3339("2026-03-09T12:05:12.9996+08:00"), time);
    for (const char* text :
        {"2026-02-30T00:00:00Z", "2026-03-09T04:05:12", "2026-03-09", "2026-03-09T04:05:12.Z"}) {
        EXPECT_FALSE(parse_rfc3339(text)) << text;
    }
}

TEST(Time, ComparesVersionsByThreeNumbers)
{
    const auto less = std::strong_ordering::less, equal = std::strong_ordering::equal;
    EXPECT_EQ(compare_versions("v1.2.3", "1.2.10"), less);
    EXPECT_EQ(compare_versions("1.9.9", "1.10.0"), less);
    EXPECT_EQ(compare_versions("1.2", "1.2.0"), less);
    EXPECT_EQ(compare_versions("1.2.3.9", "1.2.3"), equal);
    EXPECT_EQ(compare_versions("1.2.beta", "vv1.2.0"), equal);
    EXPECT_EQ(compare_versions("", "0"), equal);
}

TEST(Ids, ReadsEveryFormButKnowsTheStoredOne)
{
    const std::string id = "0b6f2c1e-3a4d-4f5b-8c7d-9e0f1a2b3c4d";
    for (const std::string& text :
        {id, "{" + id + "}", "urn:uuid:" + id, std::string("0B6F2C1E3A4D4F5B8C7D9E0F1A2B3C4D")}) {
        EXPECT_EQ(parse_uuid(text), id) << text;
        EXPECT_EQ(is_uuid_text(text), text == id) << text;
    }
    EXPECT_FALSE(parse_uuid(id.substr(1)));
    EXPECT_FALSE(parse_uuid("{" + id));
    EXPECT_TRUE(is_uuid_text(new_uuid()));
    EXPECT_NE(new_uuid(), new_uuid());
}

TEST(Hash, KnownDigestsAndStrictBase64)
{
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(hash_id_pair("a\"\n", "甲"), sha256_hex("[\"a\\\"\\n\",\"甲\"]"));
    EXPECT_NE(hash_id_pair("a", "b"), hash_id_pair("b", "a"));
    EXPECT_EQ(base64_encode("ab"), "YWI=");
    EXPECT_EQ(base64_decode("YWI="), "ab");
    for (const char* text : {"YWI", "YW I=", "YWJ=", "YWI=\n", "*", "    ", "\nYWI", "Y=I=", "====", "YW=="})
        EXPECT_FALSE(base64_decode(text)) << text;
}

TEST(Text, TrimsCountsAndRepairsUnicode)
{
    EXPECT_EQ(trim("\u3000 甲 乙\t\n"), "甲 乙");
    EXPECT_EQ(trim(" \u3000"), "");
    EXPECT_EQ(count_code_points("甲乙c"), 3u);
    EXPECT_EQ(first_code_points("甲乙c", 2), "甲乙");
    EXPECT_EQ(make_valid_utf8("a\xFF\xE7\x94z"), "a\uFFFD\uFFFDz");
    EXPECT_EQ(make_valid_utf8("甲"), "甲");
    EXPECT_EQ(unicode_lower("ÄB"), "äb");
    EXPECT_EQ(split_words("\u3000甲  乙\t丙"), (std::vector<std::string_view>{"甲", "乙", "丙"}));
}

TEST(Error, KeepsCausesAndTheKindOfRefusal)
{
    const InternalError missing(std::make_error_code(std::errc::no_such_file_or_directory));
    const InternalError wrapped("外层", InternalError("中层", missing));
    EXPECT_EQ(wrapped.full_text(), "外层: 中层: " + missing.message());
    EXPECT_TRUE(is_not_found_error(wrapped));
    EXPECT_FALSE(is_not_found_error(InternalError("外层")));
    EXPECT_EQ(shown_error(wrapped).message(), wrapped.full_text());
    EXPECT_EQ(make_local_data_error(wrapped).status(), 500);
}

}
