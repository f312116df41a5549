/*
 * Adds up one user's records in a single pass: a counted record goes into the grand total, its day
 * and its model, and is remembered as a call. Rows and calls only borrow from the records, which
 * must therefore stay in place until the write functions have copied everything into JSON.
 */
#include "stats/tokens.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <unordered_map>

namespace {

class TokenTotals {
public:
    // Needs a valid count under all four keys, since the result of as_count is used unchecked. The
    // validation fills in cachedInputTokens, and the caller tests totalTokens again.
    void add(const Json& record)
    {
        for (std::size_t i = 0; i < keys.size(); ++i) sums_[i] += *as_count(record[keys[i]]);
    }

    std::uint64_t input() const { return sums_[0]; }
    std::uint64_t cached_input() const { return sums_[1]; }
    std::uint64_t all() const { return sums_[3]; }

    Json to_json() const
    {
        Json totals = Json::object();
        for (std::size_t i = 0; i < keys.size(); ++i) totals[keys[i]] = sums_[i];
        return totals;
    }

private:
    // The order is fixed by the accessors: input(), cached_input() and all() read places 0, 1 and
    // 3 of the sums.
    static constexpr std::array keys{"inputTokens", "cachedInputTokens", "outputTokens", "totalTokens"};

    std::array<std::uint64_t, keys.size()> sums_{};
};

struct Call {
    const Json* record;
    std::string_view started, id;
};

struct ModelRow {
    std::string_view id, label;
    std::uint64_t requests = 0;
    TokenTotals totals;

    Json to_json() const
    {
        Json row = totals.to_json();
        row.update({{"id", id}, {"label", label}, {"requests", requests}});
        return row;
    }
};

Json write_models(const std::unordered_map<std::string_view, ModelRow>& models)
{
    std::vector<const ModelRow*> rows;
    for (const auto& [id, row] : models) rows.push_back(&row);
    std::ranges::sort(rows, std::less(), [](const ModelRow* row) {
        // Inverting the bits turns the ascending sort around: 500 tokens give a smaller key than
        // 20. Label and id settle ties, so the order of the hash map does not show.
        return std::tuple(~row->totals.all(), row->label, row->id); // most tokens first
    });
    Json list = Json::array();
    for (const ModelRow* row : rows) list.push_back(row->to_json());
    return list;
}

// Needs one entry in `days` for each day of the window. Days without calls are written too, with
// zeros.
Json write_days(const DayWindow& window, const std::vector<TokenTotals>& days)
{
    Json list = Json::array();
    for (std::size_t i = 0; i < window.size(); ++i) {
        list.push_back(days[i].to_json());
        list.back()["date"] = window[i];
    }
    return list;
}

Json write_calls(std::vector<Call>& calls)
{
    // Latest first, and the greater id first among equal times.
    std::ranges::stable_sort(
        calls, std::greater(), [](const Call& call) { return std::tuple(call.started, call.id); });
    Json list = Json::array();
    for (const Call& call : calls) list.push_back(*call.record);
    return list;
}

}

// With no matching record the answer keeps its shape: zero sums, every day of the window and empty
// lists. The cached rate is then 0, as nothing is divided by an input of 0; 30 cached of 120 input
// give 0.25.
Json build_token_usage_stats(
    const std::vector<Json>& records, std::string_view user_id, const DayWindow& window)
{
    TokenTotals total;
    std::vector<TokenTotals> days(window.size());
    std::unordered_map<std::string_view, ModelRow> models;
    std::vector<Call> calls;
    for (const Json& record : records) {
        if (get_json_str(record, "userId") != user_id) continue;
        // A record that started outside the window is left out of everything, the grand total
        // included.
        const auto day = find_record_day(window, record);
        // Input and output may together pass what a number can hold exactly.
        if (!day || !as_count(record["totalTokens"])) continue;

        const std::string &id = get_json_str(record, "modelId"), &name = get_json_str(record, "modelName");
        // An existing row stays as it is, so the first counted record of a model decides its
        // label, or the id does if that name is empty.
        ModelRow& model = models.try_emplace(id, ModelRow{id, name.empty() ? id : name}).first->second;
        ++model.requests;
        for (TokenTotals* sum : {&total, &days[*day], &model.totals}) sum->add(record);
        calls.push_back({&record, get_json_str(record, "startedAt"), get_json_str(record, "id")});
    }
    return {
        {"totalRequests", calls.size()},
        {"modelCount", models.size()},
        {"cachedInputRate", total.input() == 0 ? 0.0 : double(total.cached_input()) / double(total.input())},
        {"total", total.to_json()},
        {"days", write_days(window, days)},
        {"models", write_models(models)},
        {"calls", write_calls(calls)},
    };
}
