#include "results/interrupted.h"

#include <algorithm>

#include "records/journals.h"

namespace {

bool is_empty_array(const Json& value)
{
    return value.is_array() && value.empty();
}

/// An order may carry the id of its task, so that the task stands in the journal before the provider has
/// heard of it.
bool has_known_task(const Json& journal)
{
    const Json& tasks = get_json_member(journal, "tasks");
    return !tasks.is_array()
        || std::ranges::any_of(tasks, [](const Json& task) { return !get_json_flag(task, "unlisted"); });
}

}

std::optional<std::string> explain_interrupted_journal(const Json& journal)
{
    const std::string& state = get_json_str(journal, "state");
    if (has_known_task(journal) || !is_empty_array(get_json_member(journal, "outputs"))
        || state == "finalized") {
        return std::nullopt;
    }
    const bool restarted = state == "running" && get_json_str(journal, "instance") != process_instance_id();
    if (!restarted && !get_json_flag(journal, "outcomeUnknown")) return std::nullopt;

    std::string reason = restarted ? "应用已重启，原请求连接已结束" : "中转未返回有效结果";
    const Json& errors = get_json_array(journal, "errors");
    if (!errors.empty() && errors.back().is_string()) reason = errors.back();
    return reason + "。未收到图片或可查询的任务编号，请到中转后台核对原请求；不会自动重新生成。";
}
