/*
 * Turns call logs into totals, a ranking of models, counts by day and a list of calls. Logs of the
 * user are first merged in a CallTable, so that several logs of one generation count as one call.
 * The merged calls, newest first, then feed the ranking and the rows. The ranking is shortened
 * before the days are counted, since the daily counts follow its rows. Calls hold pointers and
 * views into the logs, which must outlive them unchanged.
 */
#include "stats/images.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <unordered_map>

#include "stats/model_provider.h"

namespace {

constexpr std::size_t max_models = 5; // in the list, "其他模型" included

// Holds no text of its own, which keeps sorting and copying cheap: the views refer to strings
// inside `log`.
struct Call {
    const Json* log;
    std::size_t day; // in the window
    std::string_view started, id, model;
};

/// The logs that count. Several may tell of one generation: the earliest is its call, and of those that asked
/// for it again later the last one knows best how it ended.
class CallTable {
public:
    void add(const Json& log, std::size_t day)
    {
        const std::string& generation = get_json_str(log, "generationId");
        const Call call{
            &log, day, get_json_str(log, "startedAt"), get_json_str(log, "id"), get_json_str(log, "modelId")};
        if (get_json_str(log, "consumptionMode") == "recovery") {
            // Without a generation there is no call that this log could be matched to.
            if (generation.empty()) return;
            const auto [kept, added] = recoveries_.try_emplace(generation, call);
            // Start times are compared as text. With equal times the log that was added first
            // stays.
            if (!added && call.started > kept->second.started) kept->second = call;
            return;
        }
        // The prefixes keep the two kinds of id apart, so a log with the id "7" and a generation
        // "7" remain two calls.
        const std::string key
            = generation.empty() ? "call:" + std::string(call.id) : "generation:" + generation;
        const auto [place, added] = places_.try_emplace(key, calls_.size());
        if (added) {
            calls_.push_back(call);
        } else if (call.started < calls_[place->second].started) {
            // Replaced in place, so the index in `places_` stays right. The day moves along with
            // the log, and the call counts on the day of its earliest log.
            calls_[place->second] = call;
        }
    }

    std::vector<Call> newest_first() const
    {
        std::vector<Call> sorted = calls_;
        // Sorted by start and then by id, both descending, so calls that began at the same time
        // have a fixed order.
        std::ranges::stable_sort(
            sorted, std::greater(), [](const Call& call) { return std::tuple(call.started, call.id); });
        return sorted;
    }

    /// The status of a call whose work is not in the history.
    const std::string& status_of(const Call& call) const
    {
        // Recoveries are not stored under an empty generation, so a call without one finds nothing
        // here and uses its own status.
        const auto recovery = recoveries_.find(get_json_str(*call.log, "generationId"));
        return get_json_str(recovery == recoveries_.end() ? *call.log : *recovery->second.log, "status");
    }

private:
    std::vector<Call> calls_;
    std::unordered_map<std::string, std::size_t> places_; // in `calls_`
    // The keys are views into the logs too, like those in Call.
    std::unordered_map<std::string_view, Call> recoveries_; // by generation
};

/// Whether nobody knows if more was paid than what has arrived.
bool is_in_doubt(const Call& call, const CallTable& table)
{
    const std::string& status = table.status_of(call);
    // The flag is read from the call's own log, so it still counts when a recovery has reported a
    // clear status.
    return status == "unknown" || status == "interrupted" || get_json_flag(*call.log, "outcomeUnknown");
}

struct ModelRow {
    std::string_view id, label, provider;
    std::uint64_t count = 0;
};

const std::string& model_label(const Json& log)
{
    const std::string& name = get_json_str(log, "modelName");
    return name.empty() ? get_json_str(log, "modelId") : name;
}

/// Most used first.
std::vector<ModelRow> count_models(const std::vector<Call>& calls)
{
    std::unordered_map<std::string_view, ModelRow> models;
    for (const Call& call : calls) {
        const auto [model, added] = models.try_emplace(call.model);
        // Label and provider come from the first call seen of a model. As the calls arrive newest
        // first, that is the latest name.
        if (added) {
            const std::string& label = model_label(*call.log);
            model->second = {call.model, label, classify_model_provider(call.model, label)};
        }
        ++model->second.count;
    }
    std::vector<ModelRow> rows;
    for (const auto& [id, row] : models) rows.push_back(row);
    // The complement turns the order of the counts round: ~3 is less than ~1, so 3 calls come
    // before 1. Label and id settle ties, because the order of the hash map is not fixed.
    std::ranges::sort(
        rows, std::less(), [](const ModelRow& row) { return std::tuple(~row.count, row.label, row.id); });
    return rows;
}

/// The rarest models share the last row.
void join_rare_models(std::vector<ModelRow>& rows)
{
    if (rows.size() <= max_models) return;
    ModelRow rest{"", "其他模型", "不同提供方"};
    // With 7 models the first 4 keep their rows, and the counts at indexes 4, 5 and 6 are added up
    // in the fifth.
    for (std::size_t i = max_models - 1; i < rows.size(); ++i) rest.count += rows[i].count;
    rows.resize(max_models - 1);
    rows.push_back(rest);
}

Json write_models(const std::vector<ModelRow>& rows)
{
    Json list = Json::array();
    for (const ModelRow& row : rows) {
        list.push_back(
            {{"id", row.id}, {"label", row.label}, {"provider", row.provider}, {"count", row.count}});
    }
    return list;
}

Json write_days(const DayWindow& window, const std::vector<Call>& calls, const std::vector<ModelRow>& rows)
{
    std::vector<std::vector<std::uint64_t>> counts(window.size(), std::vector<std::uint64_t>(rows.size()));
    for (const Call& call : calls) {
        const auto row = std::ranges::find(rows, call.model, &ModelRow::id);
        // A model that was joined into the last row is not found, which gives rows.size(), and min
        // turns that into the last index. With 5 rows, 5 becomes 4. Without rows there are no
        // calls either, so the subtraction is not reached.
        ++counts[call.day][std::min<std::size_t>(row - rows.begin(), rows.size() - 1)];
    }
    Json list = Json::array();
    for (std::size_t i = 0; i < window.size(); ++i) {
        list.push_back({{"date", window[i]}, {"counts", counts[i]}});
    }
    return list;
}

/// What the statistics want to know of the files of a work. There are tens of thousands.
std::vector<Json> parse_files(const Works& works, std::string_view id)
{
    std::vector<Json> files;
    for (const WorkFile* file : works.files_of(id)) {
        files.push_back(parse_json_members(file->text, {"kind", "mimeType", "width", "height", "sortOrder"}));
    }
    return files;
}

bool is_picture(const Json& file)
{
    return get_json_str(file, "mimeType").starts_with("image/");
}

/// "1024 × 1536" of the first result whose size is known, else the resolution that was ordered.
std::string describe_size(const Json& generation, const std::vector<Json>& files)
{
    std::string size = get_json_str(generation, "resolution");
    std::optional<std::int64_t> first;
    for (const Json& file : files) {
        const auto width = as_unsigned(get_json_member(file, "width")).value_or(0);
        const auto height = as_unsigned(get_json_member(file, "height")).value_or(0);
        if (!is_picture(file) || get_json_str(file, "kind") != "output" || !width || !height) continue;
        const std::int64_t order = as_signed(get_json_member(file, "sortOrder")).value_or(0);
        // The lowest sort order wins, whatever the order of the files: 2, 0, 1 ends with the size
        // of 0. A missing order counts as 0, and among equals the first one stays.
        if (first && order >= *first) continue;
        first = order;
        size = std::to_string(width) + " × " + std::to_string(height);
    }
    return size;
}

bool has_reference(const std::vector<Json>& files)
{
    return std::ranges::any_of(
        files, [](const Json& file) { return is_picture(file) && get_json_str(file, "kind") == "input"; });
}

std::optional<double> read_cost(const Json& log)
{
    const Json& cost = get_json_member(log, "estimatedCostYuan");
    if (!cost.is_number()) return std::nullopt;
    const double yuan = cost.get<double>();
    // A negative or infinite price is treated like a missing one, so it is neither shown nor
    // summed.
    return std::isfinite(yuan) && yuan >= 0 ? std::optional(yuan) : std::nullopt;
}

/// JSON has no infinity.
Json finite_or_null(double number)
{
    return std::isfinite(number) ? Json(number) : Json();
}

Json write_call(const Call& call, const CallTable& table, const Works& works, std::string_view user_id)
{
    const auto cost = read_cost(*call.log);
    // That nothing has arrived does not mean that nothing was paid.
    const bool may_be_paid = is_in_doubt(call, table) || table.status_of(call) == "running";
    // A cost of 0 is shown only when the outcome is clear. A running call with 0 gives null, a
    // finished one 0, and one in doubt with 0.12 still shows 0.12.
    const bool is_known = cost && (*cost > 0 || !may_be_paid);
    Json row{
        {"id", get_json_member(*call.log, "id")},
        {"startedAt", get_json_member(*call.log, "startedAt")},
        {"model", model_label(*call.log)},
        {"estimatedCostYuan", is_known ? Json(*cost) : Json()},
    };
    const std::string& id = get_json_str(*call.log, "generationId");
    // A call without a generation id skips the lookup and takes the branch without a work.
    if (const Work* work = id.empty() ? nullptr : works.find(id, user_id)) {
        const Json generation = parse_json_members(work->text, {"resolution", "status"});
        const std::vector<Json> files = parse_files(works, id);
        row["mode"] = has_reference(files) ? "图生图" : "文生图";
        row["size"] = describe_size(generation, files);
        // The status in the history goes before that of the logs, which serves only when no work
        // is found.
        row["status"] = get_json_str(generation, "status");
    } else {
        // Without the files it cannot be told whether a reference picture was used, so the mode
        // stays general.
        row["mode"] = "生图";
        row["size"] = "";
        row["status"] = table.status_of(call);
    }
    return row;
}

}

Json build_image_usage_stats(
    const std::vector<Json>& logs, const Works& works, std::string_view user_id, const DayWindow& window)
{
    CallTable table;
    for (const Json& log : logs) {
        if (get_json_str(log, "userId") != user_id || get_json_str(log, "mediaKind") != "image") continue;
        // Calls with an empty model id are left out, which also keeps "" free for the row of the
        // joined models.
        if (get_json_str(log, "modelId").empty()) continue;
        if (const auto day = find_record_day(window, log)) table.add(log, *day);
    }
    // Read only after all logs are in, since a recovery or an earlier log of the same generation
    // can stand anywhere in the list. A recovery alone makes no call.
    const std::vector<Call> calls = table.newest_first();
    std::vector<ModelRow> models = count_models(calls);
    // Taken before the rows are joined, so it tells the real number of models and can exceed the
    // length of the list.
    const std::size_t model_count = models.size();
    join_rare_models(models);

    Json rows = Json::array();
    double sum = 0;
    std::uint64_t priced = 0, doubtful = 0;
    for (const Call& call : calls) {
        doubtful += is_in_doubt(call, table);
        rows.push_back(write_call(call, table, works, user_id));
        // A cost of 0 counts as priced here, even where the row of the call shows null.
        if (const auto cost = read_cost(*call.log)) {
            sum += *cost;
            ++priced;
        }
    }
    // The sum is rounded to four decimals, which also removes the small errors of adding doubles:
    // 0.30000000000000004 becomes 0.3. A sum that has overflowed is given as null.
    return {
        {"total", calls.size()},
        {"modelCount", model_count},
        {"estimatedCostYuan", finite_or_null(std::round(sum * 10'000) / 10'000)},
        {"pricedCalls", priced},
        {"doubtfulCalls", doubtful},
        {"models", write_models(models)},
        {"days", write_days(window, calls, models)},
        {"calls", std::move(rows)},
    };
}
