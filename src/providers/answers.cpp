#include "providers/answers.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "providers/call.h"
#include "providers/outputs.h"
#include "providers/protocols.h"
#include "providers/refusal.h"
#include "providers/reply_text.h"

namespace {

/// In ASCII lower case; empty when the reply names none.
std::string find_status(const Json& reply)
{
    const std::string* const status
        = find_json_text(reply, {"/output/task_status", "/task/status", "/data/status", "/status", "/state"});
    return status ? ascii_lower(*status) : "";
}

bool is_status_in(std::span<const std::string_view> list, const Json& reply)
{
    return std::ranges::find(list, find_status(reply)) != list.end();
}

/// True while the task certainly waits or runs. What the reply names by then, or beside a failure, is no
/// result but perhaps a preview, or what was sent.
bool is_running(const Json& reply)
{
    constexpr std::string_view states[]
        = {"queued", "pending", "submitted", "not_start", "in_progress", "processing", "running"};
    return is_status_in(states, reply);
}

bool says_failed(const Json& reply)
{
    constexpr std::string_view failures[]
        = {"error", "failed", "fail", "failure", "canceled", "cancelled", "expired", "rejected",
            "task not found", "request moderated", "content moderated", "no card generated"};
    if (is_status_in(failures, reply)) return true;
    const Json& code = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    return code.is_number_integer() && code != 0 && !is_unclear_failure(reply);
}

/// One of several pictures may fail while its task succeeds.
bool is_result_missing(const Json& reply)
{
    const Json& data = get_json_array(reply, "data");
    const Json& results = get_json_array(get_json_member(reply, "output"), "results");
    return (!data.empty() && has_upstream_error(data[0]))
        || (!results.empty() && get_json_member(results[0], "code").is_string());
}

/// Whether a reply without a result says that the work has failed. An error alone may pass, unless the
/// protocol tells its ends.
bool has_failed(const UpstreamRoute& route, const Json& reply)
{
    const bool tells_its_end = find_provider_protocol(route.protocol).has_ended;
    const bool has_error = has_upstream_error(reply) || get_json_member(reply, "code").is_string();
    return says_failed(reply) || is_result_missing(reply) || (tells_its_end && has_error);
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

/// Why nothing comes of an order whose answer has no result; empty when it speaks of no failure.
std::string explain_refusal(const UpstreamRoute& route, const Json& reply)
{
    if (auto reason = explain_held_back(reply)) return show_upstream_text(std::move(*reason), route);
    if (has_failed(route, reply) || has_upstream_error(reply))
        return extract_upstream_error_text(reply, route);
    return show_upstream_text(find_failed_thought(reply), route);
}

/// What a language model says in the place of a result; empty when it says nothing.
std::string find_words_for_result(const UpstreamRoute& route, const Json& reply)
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

/// What a service says in an answer that tells nothing in a known form; empty when it says that all is well.
std::string find_other_words(const UpstreamRoute& route, const Json& reply)
{
    const Json& code = get_json_member(reply, "code");
    const bool is_success = code == 0 || code == 200 || code == "0" || code == "200" || code == "success"
        || get_json_flag(reply, "success");
    const std::string* const text = find_failure_text(reply);
    return text && !is_success ? show_upstream_text(*text, route) : "";
}

/// Whether nothing more will come of a task without a result.
bool is_over(const UpstreamRoute& route, const Json& reply)
{
    const auto has_ended = find_provider_protocol(route.protocol).has_ended;
    return is_upstream_task_done(reply) || (has_ended && has_ended(find_status(reply), reply));
}

std::string explain_lost(const UpstreamRoute& route, const Json& reply)
{
    std::string words = find_words_for_result(route, reply);
    if (words.empty() && find_failure_text(reply)) words = extract_upstream_error_text(reply, route);
    return "任务已结束，但没有返回结果" + (words.empty() ? "，请到服务后台核对" : "：" + words);
}

}

OrderAnswer read_order_answer(const UpstreamRoute& route, Json& reply, std::string_view kind)
{
    std::string task_id = extract_upstream_task_id(route, reply).value_or("");
    if (!says_failed(reply) && (task_id.empty() || !is_running(reply))) {
        auto results = extract_output_refs(reply, kind, route.base);
        if (!results.empty()) return {OrderOutcome::results, std::move(results)};
    }
    std::string reason = explain_refusal(route, reply);
    if (!reason.empty()) {
        const auto outcome = is_content_refusal(reply) ? OrderOutcome::held_back
            : is_account_refused(reply)                ? OrderOutcome::unavailable
                                                       : OrderOutcome::refused;
        return {.outcome = outcome, .text = std::move(reason)};
    }
    if (!task_id.empty()) return {.outcome = OrderOutcome::task, .task_id = std::move(task_id)};

    const std::string words = find_words_for_result(route, reply);
    if (!words.empty() && kind == "image") return {.outcome = OrderOutcome::words, .text = words};
    // They may also say that a film is still being made.
    if (!words.empty()) return {.outcome = OrderOutcome::unclear, .text = words, .words = words};
    const std::string said = find_other_words(route, reply);
    return {.outcome = OrderOutcome::unclear,
        .text = (said.empty() ? "" : "服务回复：" + said + "。")
            + "上游没有返回结果或任务编号，请核对原请求；不会自动重新提交",
        .words = said};
}

std::string read_started_task(const UpstreamRoute& route, const Json& reply)
{
    const std::string refusal = explain_refusal(route, reply);
    if (!refusal.empty()) throw upstream_rejected_error(refusal);
    return extract_upstream_task_id(route, reply).value_or("");
}

TaskAnswer read_task_answer(const UpstreamRoute& route, Json& reply, std::string_view kind)
{
    if (find_status(reply).empty() && is_account_refused(reply))
        return {TaskState::unanswered, {}, extract_upstream_error_text(reply, route)};
    if (says_failed(reply)) return {TaskState::failed, {}, extract_upstream_error_text(reply, route)};
    if (!is_running(reply)) {
        auto results = extract_output_refs(reply, kind, route.base);
        if (!results.empty()) return {TaskState::has_results, std::move(results)};
    }
    if (has_failed(route, reply)) return {TaskState::failed, {}, extract_upstream_error_text(reply, route)};
    if (is_over(route, reply)) return {TaskState::lost, {}, explain_lost(route, reply)};

    const std::string status = find_status(reply);
    const TaskState state = status == "unlisted" ? TaskState::unlisted : TaskState::running;
    if (!has_upstream_error(reply)) return {state};
    return {status.empty() ? TaskState::unanswered : state, {}, extract_upstream_error_text(reply, route)};
}

bool is_upstream_task_done(const Json& reply)
{
    constexpr std::string_view ends[] = {"completed", "complete", "succeeded", "succeed", "success"};
    return is_status_in(ends, reply);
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
    return find_status(reply).ends_with("moderated") ? "内容未通过审核" : "上游任务失败";
}
