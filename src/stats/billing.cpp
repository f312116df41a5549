/*
 * Checks the amounts of a billing summary and replaces its "usage" list with sums by day and by
 * model. The unit decides which members are read: points or cents. The four totals are checked
 * first, because the balance test relies on them. An unusable amount or an overflow ends the whole
 * calculation with one error.
 */
#include "stats/billing.h"

#include <array>

#include "base/error.h"

namespace {

ApiError invalid_amount()
{
    return bad_request_error("账单金额无效");
}

/// Adds an amount to the sum under `key`, which begins at 0.
void add_amount(Json& sums, const std::string& key, std::int64_t amount)
{
    // emplace leaves an existing sum alone, so 0 is stored only on the first use of a key.
    Json& sum = sums.emplace(key, 0).first.value();
    std::int64_t result;
    if (__builtin_add_overflow(sum.get<std::int64_t>(), amount, &result)) throw invalid_amount();
    sum = result;
}

/// Income less spending is what the account holds.
bool is_balanced(const Json& summary)
{
    // Dereferenced without a test, so the four amounts must have been checked by the caller.
    const auto cents = [&](const char* key) { return *as_signed(summary[key]); };
    // Topped up 1000 and spent 300 balances with 600 available and 100 frozen, as both sides are
    // 700.
    return cents("topupCents") - cents("spentCents") == cents("availableCents") + cents("frozenCents");
}

}

Json build_billing_stats(Json summary, const DayWindow& window)
{
    const bool points = get_json_str(summary, "unit") == "points";
    const std::array amounts = points
        ? std::array{"availablePoints", "frozenPoints", "totalPoints", "usedPoints"}
        : std::array{"availableCents", "frozenCents", "topupCents", "spentCents"};
    for (const char* key : amounts) {
        if (!as_count(get_json_member(summary, key))) throw invalid_amount();
    }
    // The gateway's flag can only be taken back here, not set. With points it stays as it came.
    if (!points) summary["reconciled"] = get_json_flag(summary, "reconciled") && is_balanced(summary);

    Json days = Json::object(), models = Json::object();
    // Days without usage thus appear with 0.
    for (const std::string& day : window) days[day] = 0;
    if (!get_json_member(summary, "usage").is_array()) throw invalid_amount();
    for (const Json& entry : summary["usage"]) {
        const std::string& day = get_json_str(entry, "date");
        // Usage outside the window is skipped before its amount is read, so a bad amount there
        // raises no error.
        if (!find_day(window, day)) continue;
        const auto amount = as_signed(get_json_member(entry, points ? "points" : "costCents"));
        if (!amount) throw invalid_amount();
        add_amount(days, day, *amount);
        add_amount(models, get_json_str(entry, "model"), *amount);
    }
    summary["days"] = std::move(days);
    summary["models"] = std::move(models);
    summary.erase("usage");
    return summary;
}
