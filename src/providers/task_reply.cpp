#include "providers/task_reply.h"

#include <algorithm>

#include "base/text.h"
#include "providers/call.h"
#include "providers/protocols.h"
#include "providers/reply_text.h"

namespace {

bool has_error(const Json& reply)
{
    const Json& error = get_json_member(reply, "error");
    return !error.empty() && (error.is_object() || (error.is_string() && error != ""));
}

}

std::optional<std::string> extract_upstream_task_id(const UpstreamRoute& route, const Json& reply)
{
    const bool id_is_task = !find_provider_protocol(route.protocol).is_conversation;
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
    const std::string* const text = find_json_text(reply,
        {"/output/message", "/error/message", "/base_resp/status_msg", "/data/error/message", "/message",
            "/error", "/detail"});
    return text ? show_upstream_text(*text, route) : "上游任务失败";
}

std::string extract_upstream_task_status(const Json& reply)
{
    const std::string* const status
        = find_json_text(reply, {"/output/task_status", "/task/status", "/data/status", "/status", "/state"});
    return status ? ascii_lower(*status) : "";
}

bool is_upstream_task_failed(const Json& reply)
{
    constexpr std::string_view failures[] = {"error", "failed", "canceled", "cancelled", "task not found",
        "request moderated", "content moderated", "no card generated"};
    if (std::ranges::find(failures, extract_upstream_task_status(reply)) != std::end(failures)) return true;
    const Json& code = get_json_member(get_json_member(reply, "base_resp"), "status_code");
    return code.is_number_integer() && code != 0;
}

std::optional<std::string> explain_failed_order(const UpstreamRoute& route, const Json& reply)
{
    if (is_upstream_task_failed(reply) || has_error(reply)) return extract_upstream_error_text(reply, route);
    for (const Json& event : get_json_array(reply, "events")) {
        if (has_error(event)) return extract_upstream_error_text(event, route);
    }
    return explain_missing_output(route, reply);
}

std::string extract_words_for_picture(const UpstreamRoute& route, const Json& reply)
{
    std::string words = extract_model_reply_text(reply);
    if (words.empty()) {
        const std::string* const refusal
            = find_json_text(reply, {"/choices/0/message/refusal", "/output/0/content/0/refusal"});
        if (refusal) words = *refusal;
    }
    for (const Json& candidate : get_json_array(reply, "candidates")) {
        for (const Json& part : get_json_array(get_json_member(candidate, "content"), "parts")) {
            words += get_json_str(part, "text");
        }
    }
    return show_upstream_text(std::move(words), route);
}

std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply)
{
    const auto has_ended = find_provider_protocol(route.protocol).has_ended;
    if (!has_ended) return std::nullopt;

    if (is_upstream_task_failed(reply) || get_json_member(reply, "error").is_object()) {
        return extract_upstream_error_text(reply, route);
    }
    if (!has_ended(extract_upstream_task_status(reply), reply)) return std::nullopt;
    if (get_json_member(reply, "message").is_string()) return extract_upstream_error_text(reply, route);
    return "任务已结束，但没有返回图片，请检查模型和请求协议";
}
