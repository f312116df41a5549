#include "records/token_usage.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/data_folder.h"
#include "store/unwritten.h"

namespace {

/// Of a stream, its last events tell the usage of the whole.
const Json& find_usage(const Json& answer)
{
    const Json& events = get_json_array(answer, "events");
    for (auto event = events.rbegin(); event != events.rend(); ++event) {
        const Json& response = get_json_member(*event, "response");
        const Json& usage = get_json_member(response.is_object() ? response : *event, "usage");
        if (usage.is_object()) return usage;
    }
    return get_json_member(answer, "usage");
}

std::uint64_t read_count(const Json& usage, const char* key)
{
    return as_count(get_json_member(usage, key)).value_or(0);
}

/// Chat completions have names of their own for the same counts. Some relays send both, one of them as 0.
std::uint64_t read_count(const Json& usage, const char* key, const char* key_of_chats)
{
    return std::max(read_count(usage, key), read_count(usage, key_of_chats));
}

std::uint64_t read_cached(const Json& usage)
{
    return std::max(read_count(get_json_member(usage, "input_tokens_details"), "cached_tokens"),
        read_count(get_json_member(usage, "prompt_tokens_details"), "cached_tokens"));
}

}

void record_token_usage(AppState& state, const Json& canvas, const ModelCall& call, const Json& answer)
{
    const Json& usage = find_usage(answer);
    if (!usage.is_object() && !call.hosted) return;

    const std::uint64_t input = read_count(usage, "input_tokens", "prompt_tokens");
    const std::uint64_t output = read_count(usage, "output_tokens", "completion_tokens");
    const std::uint64_t total = std::max(read_count(usage, "total_tokens"), input + output);
    const TimePoint start = std::chrono::system_clock::now() - call.duration;
    const std::string id = new_uuid();
    Json record{
        {"id", id},
        {"userId", get_json_member(canvas, "ownerId")},
        {"modelId", call.upstream_model_id},
        {"modelName", call.upstream_model_id},
        {"startedAt", format_utc_rfc3339_millis(start)},
        {"durationMs", std::min<std::uint64_t>(call.duration.count(), largest_json_count)},
        {"inputTokens", input},
        {"cachedInputTokens", std::min(read_cached(usage), input)},
        {"outputTokens", output},
        {"totalTokens", std::min(total, largest_json_count)},
        {"billingMode", call.hosted ? "hosted" : "byok"},
    };
    for (const char* key : {"costPoints", "costCents", "ledgerTxId"}) {
        record[key] = get_json_member(get_json_member(answer, "_billing"), key);
    }
    const DataLock lock(state);
    write_surely(state,
        data_path(state, data_names::of_day(data_names::token_usage, format_log_day(start), id)), record);
}
