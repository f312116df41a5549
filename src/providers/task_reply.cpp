#include "providers/task_reply.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "providers/call.h"
#include "providers/protocols.h"
#include "providers/refusal.h"
#include "providers/reply_text.h"

namespace {

bool is_status_in(std::span<const std::string_view> list, const Json& reply)
{
    return std::ranges::find(list, extract_upstream_task_status(reply)) != list.end();
}

/// One of several pictures may fail while its task succeeds.
bool is_result_missing(const Json& reply)
{
    const Json& data = get_json_array(reply, "data");
    const Json& results = get_json_array(get_json_member(reply, "output"), "results");
    return (!data.empty() && has_upstream_error(data[0]))
        || (!results.empty() && get_json_member(results[0], "code").is_string());
}

/// Some relays tell only among the thoughts of a stream that nothing was made, in the last line.
std::string find_failed_thought(const Json& reply)
{
    std::string thoughts;
    for (const Json& event : get_json_array(reply, "events")) {
        const Json& choices = get_json_array(event, "choices");
        if (!choices.empty())
            thoughts += get_json_str(get_json_member(choices[0], "delta"), "reasoning_content");
    }
    const std::string_view last = split(trim(thoughts), '\n').back();
    return contains_any(last, {"失败", "❌"}) ? std::string(last) : "";
}

}

std::optional<std::string> extract_upstream_task_id(const UpstreamRoute& route, const Json& reply)
{
    const bool id_is_task
        = !find_provider_protocol(route.protocol).is_conversation && !reply.contains("choices");
    for (const std::string_view path :
        {"/output/task_id", "/data/0/task_id", "/task_id", "/id", "/data/task_id", "/data/id"}) {
        if (path.ends_with("/id") && !id_is_task) continue;
        const std::string* const id = find_json_text(reply, {path.data()});
        if (id && !trim(*id).empty()) return *id;
    }
    return std::nullopt;
}

std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route)
{
    const std::string* text = find_failure_text(reply);
    for (const Json& event : get_json_array(reply, "events")) {
        if (!text && has_upstream_error(event)) text = find_failure_text(event);
    }
    if (text) return show_upstream_text(*text, route);
    // FLUX gives this status and no other reason.
    return extract_upstream_task_status(reply).ends_with("moderated") ? "内容未通过审核" : "上游任务失败";
}

std::string extract_upstream_task_status(const Json& reply)
{
    const std::string* const status
        = find_json_text(reply, {"/output/task_status", "/task/status", "/data/status", "/status", "/state"});
    return status ? ascii_lower(*status) : "";
}

bool is_upstream_task_failed(const Json& reply)
{
    constexpr std::string_view failures[]
        = {"error", "failed", "fail", "failure", "canceled", "cancelled", "expired", "rejected",
            "task not found", "request moderated", "content moderated", "no card generated"};
    if (is_status_in(failures, reply)) return true;
    const Json& code = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    return code.is_number_integer() && code != 0;
}

bool is_upstream_task_running(const Json& reply)
{
    constexpr std::string_view states[]
        = {"queued", "pending", "submitted", "not_start", "in_progress", "processing", "running"};
    return is_status_in(states, reply);
}

bool is_upstream_task_done(const Json& reply)
{
    constexpr std::string_view ends[] = {"completed", "complete", "succeeded", "succeed", "success"};
    return is_status_in(ends, reply);
}

std::optional<std::string> explain_failed_order(const UpstreamRoute& route, const Json& reply)
{
    if (auto reason = explain_held_back(reply)) return show_upstream_text(std::move(*reason), route);
    if (auto reason = explain_failed_task(route, reply)) return reason;
    if (has_upstream_error(reply)) return extract_upstream_error_text(reply, route);
    const std::string thought = find_failed_thought(reply);
    return thought.empty() ? std::nullopt : std::optional(show_upstream_text(thought, route));
}

std::optional<std::string> explain_failed_task(const UpstreamRoute& route, const Json& reply)
{
    const bool tells_its_end = find_provider_protocol(route.protocol).has_ended;
    const bool has_error = has_upstream_error(reply) || get_json_member(reply, "code").is_string();
    if (is_upstream_task_failed(reply) || is_result_missing(reply) || (tells_its_end && has_error))
        return extract_upstream_error_text(reply, route);
    return std::nullopt;
}

std::string extract_words_for_result(const UpstreamRoute& route, const Json& reply)
{
    std::string words = extract_model_reply_text(reply);
    if (words.empty()) {
        const std::string* const refusal
            = find_json_text(reply, {"/choices/0/message/refusal", "/output/0/content/0/refusal"});
        if (refusal) words = *refusal;
    }
    for (const Json& candidate : get_json_array(reply, "candidates")) {
        for (const Json& part : get_json_array(get_json_member(candidate, "content"), "parts")) {
            if (!get_json_flag(part, "thought")) words += get_json_str(part, "text");
        }
    }
    for (const Json& step : get_json_array(reply, "steps")) {
        if (get_json_str(step, "type") != "model_output") continue;
        for (const Json& part : get_json_array(step, "content")) words += get_json_str(part, "text");
    }
    return show_upstream_text(std::move(words), route);
}

std::string extract_unclear_words(const UpstreamRoute& route, const Json& reply)
{
    const Json& code = get_json_member(reply, "code");
    const bool is_success = code == 0 || code == 200 || code == "0" || code == "200" || code == "success"
        || get_json_flag(reply, "success");
    const std::string* const text = find_failure_text(reply);
    return text && !is_success ? show_upstream_text(*text, route) : "";
}

std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply)
{
    const auto has_ended = find_provider_protocol(route.protocol).has_ended;
    const bool is_over = is_upstream_task_done(reply)
        || (has_ended && has_ended(extract_upstream_task_status(reply), reply));
    if (!is_over) return std::nullopt;
    std::string words = extract_words_for_result(route, reply);
    if (words.empty() && find_failure_text(reply)) words = extract_upstream_error_text(reply, route);
    return "任务已结束，但没有返回结果" + (words.empty() ? "，请到服务后台核对" : "：" + words);
}
