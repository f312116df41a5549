#include "providers/task_reply.h"

#include <algorithm>

#include "base/text.h"
#include "providers/call.h"
#include "providers/protocols.h"

std::optional<std::string> extract_upstream_task_id(const Json& reply)
{
    const std::string* const id = find_json_text(
        reply, {"/output/task_id", "/data/0/task_id", "/task_id", "/id", "/data/task_id", "/data/id"});
    return id ? std::optional(*id) : std::nullopt;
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
