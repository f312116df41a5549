#include "results/interrupted.h"

#include "providers/task_reply.h"
#include "records/journals.h"

namespace {

/// Whether a task with this status and without a result is over; nothing for protocols whose status does not
/// tell.
std::optional<bool> has_ended(std::string_view protocol, std::string_view status, const Json& reply)
{
    if (protocol == "bfl-flux2-image") return status == "ready";
    if (protocol == "google-interactions-image") return status != "in_progress" && status != "queued";
    if (protocol == "dashscope-native-image") return get_json_member(reply, "code").is_string();
    return std::nullopt;
}

}

std::optional<std::string> explain_interrupted_journal(const Json& journal)
{
    if (!is_journal_interrupted(journal)) return std::nullopt;
    const bool restarted = get_json_str(journal, "state") == "running"
        && get_json_str(journal, "instance") != process_instance_id();
    std::string reason = restarted ? "应用已重启，原请求连接已结束" : "中转未返回有效结果";
    const Json& errors = get_json_array(journal, "errors");
    if (!errors.empty() && errors.back().is_string()) reason = errors.back();
    return reason + "。未收到图片或可查询的任务编号，请到中转后台核对原请求；不会自动重新生成。";
}

std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply)
{
    const std::string status = extract_upstream_task_status(reply);
    const auto ended = has_ended(route.protocol, status, reply);
    if (!ended) return std::nullopt;

    // DashScope calls a task so whose result is gone or was never made.
    const bool is_over
        = route.protocol == "dashscope-native-image" && (status == "unknown" || status == "succeeded");
    if (!is_over) {
        if (is_upstream_task_failed(reply) || get_json_member(reply, "error").is_object()) {
            return extract_upstream_error_text(reply, route);
        }
        if (!*ended) return std::nullopt;
    }
    if (get_json_member(reply, "message").is_string()) return extract_upstream_error_text(reply, route);
    return "任务已结束，但没有返回图片，请检查模型和请求协议";
}
