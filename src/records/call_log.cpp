#include "records/call_log.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/time.h"
#include "records/costs.h"
#include "records/journals.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

std::size_t count_saved(const Json& outputs)
{
    return std::count_if(outputs.begin(), outputs.end(),
        [](const Json& output) { return get_json_member(output, "savedAsset").is_object(); });
}

std::string_view call_status(const Json& journal)
{
    const Json& outputs = get_json_array(journal, "outputs");
    if (get_json_str(journal, "state") == "finalized") {
        const auto saved = count_saved(outputs);
        if (saved == 0) return "failed";
        const bool complete = saved >= as_unsigned(get_json_member(journal, "quantity")).value_or(1);
        return complete && get_json_array(journal, "errors").empty() ? "success" : "partial";
    }
    const bool waits = std::any_of(outputs.begin(), outputs.end(), [](const Json& output) {
        return get_json_member(output, "pendingImageUrl").is_string()
            && !get_json_member(output, "savedAsset").is_object();
    });
    if (waits) return "pending-download";
    const bool is_in_doubt = std::ranges::any_of(
        get_json_array(journal, "tasks"), [](const Json& task) { return task.contains("doubt"); });
    return is_in_doubt || get_json_flag(journal, "outcomeUnknown") ? "unknown" : "running";
}

const Json& text_or(const Json& value, const Json& other)
{
    return value.is_string() ? value : other;
}

Json first_attempt(const Json& journal)
{
    const Json& base = get_json_member(get_json_member(journal, "nativeProvider"), "base");
    return base.is_string() ? Json::array({{{"url", base}}}) : Json::array();
}

}

void upsert_call_log(const DataLock& lock, const Json& journal)
{
    const std::string& id = require_str_field(journal, "generationId");
    if (!parse_uuid(id)) throw ApiError(400, "生成恢复编号无效");
    const auto submitted = parse_rfc3339(require_str_field(journal, "submittedAt"));
    if (!submitted) throw ApiError(400, "生成提交时间无效");

    const auto path
        = data_path(lock.state(), data_names::of_day(data_names::call_logs, format_log_day(*submitted), id));
    Json record = read_json_if_there(path).value_or(Json::object());
    if (!record.is_object()) throw ApiError(400, "调用记录无效，原文件已保留");

    for (const char* key : {"costCents", "costPoints", "ledgerTxId", "userId", "modelId", "quantity"}) {
        record[key] = get_json_member(journal, key);
    }
    record["id"] = id;
    record["generationId"] = id;
    record["billingMode"] = text_or(get_json_member(journal, "billingMode"), "byok");
    record["modelName"] = text_or(get_json_member(journal, "modelName"), get_json_member(journal, "modelId"));
    record["mediaKind"] = journal_media_kind(journal);
    record["startedAt"] = get_json_member(journal, "submittedAt");
    record["status"] = call_status(journal);
    record["outcomeUnknown"] = get_json_flag(journal, "outcomeUnknown");
    record["errors"] = get_json_array(journal, "errors");
    record["unitPriceYuan"] = read_unit_price(journal);
    record["estimatedCostYuan"] = estimate_cost(journal);
    if (get_json_array(record, "attempts").empty()) record["attempts"] = first_attempt(journal);
    const auto taken = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::system_clock::now() - *submitted);
    record["durationMs"] = std::max<std::int64_t>(0, taken.count());
    write_surely(lock.state(), path, record);
}
