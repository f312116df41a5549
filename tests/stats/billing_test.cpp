/*
 * Gives build_billing_stats a bill and a window of two days, and checks the sums it returns or its
 * refusal. One helper makes a bill that adds up, another a usage list with a single entry, and the
 * tests replace single fields in them.
 */
#include "stats/billing.h"

#include <gtest/gtest.h>

#include "support/refusal.h"

namespace {

const DayWindow window{"2026-01-30", "2026-01-31"};

// The amounts balance: 1000 - 300 equals 600 + 100. Changing one of them alone upsets this.
Json summary(const Json& changes = Json::object())
{
    Json cents{{"topupCents", 1000}, {"spentCents", 300}, {"availableCents", 600}, {"frozenCents", 100},
        {"reconciled", true}, {"usage", Json::array()}, {"note", "kept"}};
    cents.update(changes);
    return cents;
}

Json usage(const Json& amount, const char* date = "2026-01-31")
{
    return {{"usage", {{{"date", date}, {"model", "m"}, {"costCents", amount}}}}};
}

TEST(BillingStats, SumsUpWhatTheGatewayReports)
{
    // The entry of the 29th lies before the window, so its unusable cost does no harm. An entry
    // without a model is summed under the empty name.
    const Json entries = parse_json(R"([{"date":"2026-01-31","model":"b","costCents":5},
        {"date":"2026-01-31","model":"b","costCents":7},{"date":"2026-01-30","costCents":-2},
        {"date":"2026-01-29","model":"c","costCents":"odd"},"odd"])");
    Json expected
        = summary({{"days", {{"2026-01-30", -2}, {"2026-01-31", 12}}}, {"models", {{"", -2}, {"b", 12}}}});
    expected.erase("usage");
    EXPECT_EQ(build_billing_stats(summary({{"usage", entries}, {"days", 5}}), window), expected);
    EXPECT_EQ(build_billing_stats(summary(), window)["models"], Json::object());
    // 601 + 100 is no longer 700, so the gateway's own "true" is overruled.
    EXPECT_EQ(build_billing_stats(summary({{"availableCents", 601}}), window)["reconciled"], false);
    EXPECT_EQ(build_billing_stats(summary({{"reconciled", nullptr}}), window)["reconciled"], false);

    // 9007199254740991 is 2^53 - 1 and still accepted; 2^53 is refused in the next test.
    const Json points = parse_json(R"({"unit":"points","availablePoints":1,"frozenPoints":0,"totalPoints":9,
        "usedPoints":9007199254740991,"usage":[{"date":"2026-01-30","model":"m","points":3}]})");
    const Json counted = build_billing_stats(points, window);
    EXPECT_FALSE(counted.contains("reconciled"));
    EXPECT_EQ(counted["days"]["2026-01-30"], 3);
}

TEST(BillingStats, RefusesWhatIsNoAmount)
{
    constexpr std::int64_t most = INT64_MAX;
    // Fractional types are refused even when whole, like 12.0. The two lists with the greatest
    // value and 1 overflow a sum: on the same day that of the day and the model, on two days only
    // that of the model.
    const Json refused[] = {
        summary({{"availableCents", -1}}),
        summary({{"availableCents", 12.0}}),
        summary({{"availableCents", std::uint64_t(1) << 53}}),
        summary({{"spentCents", nullptr}}),
        summary({{"unit", "points"}}),
        summary({{"usage", nullptr}}),
        summary(usage(3.0)),
        summary(usage(nullptr)),
        summary(usage(std::uint64_t(1) << 63)),
        summary({{"usage", {usage(most)["usage"][0], usage(1)["usage"][0]}}}),
        summary({{"usage", {usage(most)["usage"][0], usage(1, "2026-01-30")["usage"][0]}}}),
        Json("text"),
    };
    for (const Json& wrong : refused) {
        EXPECT_EQ(refusal_of([&] { build_billing_stats(wrong, window); }), "400  账单金额无效") << wrong;
    }
    // A single usage entry may go beyond 2^53, as long as the sums fit into 64 bits.
    EXPECT_EQ(build_billing_stats(summary(usage(most)), window)["days"]["2026-01-31"], most);
}

}
