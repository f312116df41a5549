#include "records/h3_tasks.h"

#include <algorithm>

#include "base/error.h"
#include "base/time.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

const Json& find_by_index(const Json& list, std::size_t index)
{
    static const Json none;
    for (const Json& element : list) {
        if (as_unsigned(get_json_member(element, "index")) == index) return element;
    }
    return none;
}

/// The task ids whose results have been saved, each at the place of its result.
Json collect_saved_task_ids(const Json& journal, const Json& task)
{
    const auto quantity
        = std::min<std::uint64_t>(100, as_unsigned(get_json_member(journal, "quantity")).value_or(1));
    const std::size_t length = std::max({std::size_t(quantity), get_json_array(task, "taskIds").size(),
        get_json_array(task, "outputTaskIds").size()});
    Json ids = Json::array();
    for (std::size_t i = 0; i < length; ++i) {
        const Json& output = find_by_index(get_json_array(journal, "outputs"), i);
        const bool saved = get_json_member(output, "savedAsset").is_object();
        ids.push_back(
            saved ? get_json_member(find_by_index(get_json_array(journal, "tasks"), i), "taskId") : Json());
    }
    return ids;
}

}

void update_legacy_h3_task(const DataLock& lock, const Json& journal)
{
    const auto path = data_path(lock.state(), data_names::older_video_tasks);
    std::optional<Json> file = read_json_if_there(path);
    if (!file) return;
    if (!get_json_member(*file, "tasks").is_array()) throw ApiError(400, "旧视频任务记录无效，原文件已保留");
    for (Json& task : (*file)["tasks"]) {
        if (get_json_str(task, "id") != get_json_str(journal, "legacyH3Id")
            || !json_equal(get_json_member(task, "userId"), get_json_member(journal, "userId"))) {
            continue;
        }
        task["updatedAt"] = format_now_rfc3339();
        if (get_json_str(journal, "state") == "finalized") {
            task["outputTaskIds"] = collect_saved_task_ids(journal, task);
            task["state"] = "completed";
            task["generationId"] = get_json_member(journal, "generationId");
        }
        break;
    }
    write_json_file(path, *file);
}
