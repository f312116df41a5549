/*
 * Answers a statistics request with the view named in the query. The query is checked before any
 * data is read. Billing takes its figures from the wallet summary, while images and tokens are
 * counted from stored records: read under the lock, parsed, then summed for the local user. Both
 * ways use the same window of days.
 */
#include "stats/handler.h"

#include "base/error.h"
#include "base/number.h"
#include "billing/wallet.h"
#include "records/unfinished_work.h"
#include "stats/billing.h"
#include "stats/images.h"
#include "stats/records.h"
#include "stats/tokens.h"
#include "store/app_data.h"
#include "store/data_folder.h"

namespace {

struct StatsQuery {
    std::string view = "images";
    std::int64_t days = 7;
};

StatsQuery read_query(const http::Request& request)
{
    StatsQuery query;
    for (const auto& [name, value] : request.query()) { // the last one of a name counts
        if (name == "view") query.view = value;
        // Text that is no number falls back to 7, whereas a number such as 10 is kept and refused
        // below.
        if (name == "days") query.days = parse_i64(value).value_or(7);
    }
    if (query.view != "images" && query.view != "tokens" && query.view != "billing") {
        throw bad_request_error("统计类型无效");
    }
    if (query.days != 7 && query.days != 14 && query.days != 30) {
        throw bad_request_error("请选择 7、14 或 30 天");
    }
    return query;
}

struct StoredUsage {
    std::vector<RecordText> files;
    SharedWorks works;
};

// Logs and works are read under one lock, so they belong to the same state. The lock ends with
// this function, and the slower parsing runs without it.
StoredUsage read_stored_usage(AppState& state, std::string_view folder, const DayWindow& window)
{
    const DataLock lock(state);
    return {read_record_texts(lock, folder, window), load_works(lock)};
}

/// A log says "running" until its generation ends, also when the program was killed meanwhile.
void mark_interrupted(const AppState& state, std::vector<Json>& logs)
{
    std::optional<std::unordered_set<std::string>> sound; // listed when a log needs it
    for (Json& log : logs) {
        if (get_json_str(log, "status") != "running") continue;
        if (!sound) sound = list_sound_generations(state);
        // Only the parsed copy changes. The stored log still says "running".
        if (!sound->contains(get_json_str(log, "generationId"))) log["status"] = "interrupted";
    }
}

Json count_usage(AppState& state, bool tokens, const DayWindow& window)
{
    const std::string user = ensure_local_user(state);
    const StoredUsage stored
        = read_stored_usage(state, tokens ? data_names::token_usage : data_names::call_logs, window);
    UsageRecords usage
        = parse_records(stored.files, tokens ? validate_token_usage_record : validate_call_log_record);
    // This must come before the image statistics, which count "interrupted" as an unknown outcome
    // but "running" not. Token records are not passed through it.
    if (!tokens) mark_interrupted(state, usage.records);
    Json stats = tokens ? build_token_usage_stats(usage.records, user, window)
                        : build_image_usage_stats(usage.records, *stored.works, user, window);
    // Records that could not be parsed are reported as a number beside the sums, so the reader can
    // tell that something is left out.
    stats["unreadable"] = usage.unreadable;
    return stats;
}

}

http::Response get_usage_stats(AppState& state, const http::Request& request)
{
    const StatsQuery query = read_query(request);
    const DayWindow window = build_day_window(query.days);
    // Only the chosen branch runs, so a billing request reads no stored usage and the other views
    // do not ask for the wallet.
    return http::json(200,
        query.view == "billing" ? build_billing_stats(fetch_wallet_summary(state, query.days), window)
                                : count_usage(state, query.view == "tokens", window));
}
