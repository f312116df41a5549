#include "results/interrupted.h"

#include "records/journals.h"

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
