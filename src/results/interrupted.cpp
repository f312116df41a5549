#include "results/interrupted.h"

#include <algorithm>

#include "records/journals.h"

namespace {

/// Ready to be followed by another sentence; services end theirs as they like.
std::string as_sentence(std::string text)
{
    constexpr std::string_view own_stops[] = {"。", "！", "？"}, other_stops[] = {".", "!", "?"};
    const auto ends_it = [&](std::string_view stop) { return text.ends_with(stop); };
    if (std::ranges::any_of(own_stops, ends_it)) return text;
    return text + (std::ranges::any_of(other_stops, ends_it) ? " " : "。");
}

/// The first of the journal's tasks that nobody can tell anything about.
const std::string* find_doubt(const Json& journal)
{
    for (const Json& task : get_json_array(journal, "tasks")) {
        if (const std::string* const doubt = find_json_text(task, {"/doubt"})) return doubt;
    }
    return nullptr;
}

}

std::optional<Interruption> explain_interrupted_journal(const Json& journal)
{
    if (!is_journal_interrupted(journal)) return std::nullopt;
    if (const std::string* const doubt = find_doubt(journal)) {
        return Interruption{
            .message = as_sentence(*doubt) + "任务编号已保留，可稍后再次查询；不会自动重新生成。",
            .words = *doubt,
            .has_task = true};
    }
    const bool restarted = get_json_str(journal, "state") == "running"
        && get_json_str(journal, "instance") != process_instance_id();
    std::string reason = restarted ? "应用已重启，原请求连接已结束" : "中转未返回有效结果";
    const Json& errors = get_json_array(journal, "errors");
    if (!errors.empty() && errors.back().is_string()) reason = errors.back();
    const char* const seller = journal.contains("mainRefusal") ? "备用 API 的" : "中转";
    return Interruption{.message = as_sentence(std::move(reason)) + "未收到图片或可查询的任务编号，请到"
            + seller + "后台核对原请求；不会自动重新生成。",
        .words = get_json_str(journal, "serviceWords")};
}
