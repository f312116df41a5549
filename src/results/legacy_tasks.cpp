#include "results/legacy_tasks.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "records/journals.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// Never the id of a run of the program, so that the journal counts as begun by an earlier one.
constexpr const char* legacy_instance = "legacy";

std::string generation_id_of(const Json& entry)
{
    for (const char* key : {"generationId", "plannedGenerationId"}) {
        const Json& id = get_json_member(entry, key);
        if (!id.is_string()) continue;
        if (parse_uuid(id.get_ref<const std::string&>())) return id;
        throw ApiError(400, "旧视频任务编号无效，原记录已保留");
    }
    return new_uuid();
}

Json collect_tasks(const Json& entry)
{
    Json tasks = Json::array();
    const Json& ids = get_json_array(entry, "taskIds");
    for (std::size_t i = 0; i < ids.size(); ++i) {
        if (ids[i].is_string() && ids[i] != "") tasks.push_back({{"index", i}, {"taskId", ids[i]}});
    }
    return tasks;
}

/// The videos that the history has already, as results of the journal.
Json collect_saved_videos(const Works& works, std::string_view generation_id)
{
    Json outputs = Json::array();
    for (const Json& asset : works.file_records(generation_id)) {
        if (get_json_str(asset, "kind") != "output" || !get_json_str(asset, "mimeType").starts_with("video/"))
            continue;
        const std::uint64_t place = as_unsigned(get_json_member(asset, "sortOrder")).value_or(0);
        outputs.push_back({{"index", place / 2}, {"savedAsset", asset}});
    }
    return outputs;
}

Json build_journal(
    const Json& entry, std::string_view user_id, const std::string& generation_id, const Works& works)
{
    const std::string& id = require_str_field(entry, "id");
    const bool saved = works.find(generation_id, user_id) != nullptr;
    if (!saved && get_json_str(entry, "state") == "completed") {
        throw ApiError(404, "该任务已经完成，历史记录已删除；不会再次扣费");
    }
    const Json& failure = get_json_member(entry, "submissionError");
    Json tasks = collect_tasks(entry);
    const bool surely_refused = get_json_flag(entry, "retryAllowed") && failure.is_string();

    Json journal = new_journal(user_id, id);
    journal.update({
        {"instance", legacy_instance},
        {"generationId", generation_id},
        {"unitPrice", 0},
        {"skipQuota", true},
        {"state", saved ? "finalized" : "ready"},
        {"historySaved", saved},
        {"errors", failure.is_string() ? Json::array({failure}) : Json::array()},
        {"outcomeUnknown", tasks.empty() && !surely_refused},
        {"tasks", std::move(tasks)},
        {"outputs", collect_saved_videos(works, generation_id)},
        {"inputAssets", get_json_array(entry, "inputAssets")},
        {"mediaKind", "video"},
        {"legacyH3Id", id},
        {"legacyOutputTaskIds", get_json_member(entry, "outputTaskIds")},
        {"nativeOptions", {{"videoQuality", get_json_member(entry, "videoQuality")}}},
    });
    for (const char* key : {"modelId", "prompt", "aspectRatio", "resolution", "quantity", "submittedAt",
             "projectId", "reusedFromGenerationId", "regeneration", "retryAllowed", "submissionError"}) {
        journal[key] = get_json_member(entry, key);
    }
    return journal;
}

}

std::optional<Json> import_legacy_h3_task(
    AppState& state, std::string_view user_id, const std::function<bool(const Json&)>& fits)
{
    const DataLock lock(state);
    const auto list = read_json_if_there(data_path(state, data_names::older_video_tasks));
    if (!list) return std::nullopt;
    const Json& entries = get_json_array(*list, "tasks");
    const auto entry = std::ranges::find_if(entries, [&](const Json& candidate) {
        return get_json_str(candidate, "userId") == user_id && fits(candidate);
    });
    if (entry == entries.end()) return std::nullopt;

    const auto path = resolve_journal_path(state, user_id, require_str_field(*entry, "id"));
    if (auto journal = read_json_if_there(path)) return journal;

    if (find_local_user_id(*load_app_data(lock)) != user_id) throw ApiError(404, "恢复任务不存在");
    Json journal = build_journal(*entry, user_id, generation_id_of(*entry), *load_works(lock));
    write_new_journal(lock, path, journal);
    return journal;
}
