#include "history/view.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr const char* optional_keys[]
    = {"localEdit", "projectId", "publicCategoryId", "publicCategoryCustomLabel", "publicTitle",
        "publicProjectName", "publicProjectType", "publicDrawingType"};

Json build_asset_views(Json views)
{
    std::ranges::stable_sort(views.get_ref<Json::array_t&>(), {},
        [](const Json& asset) { return as_signed(get_json_member(asset, "sortOrder")).value_or(0); });
    for (Json& view : views) {
        const bool is_output = get_json_str(view, "kind") == "output";
        view.emplace("workflowState", is_output ? Json("draft") : Json());
        view.emplace("updatedAt", Json(get_json_member(view, "createdAt")));
    }
    return views;
}

}

Json build_history_entry_view(Json work, const Works& works, const Json& document)
{
    work["assets"] = build_asset_views(works.file_records(get_json_str(work, "id")));
    const Json* const user = find_by_id(get_json_array(document, "users"), get_json_str(work, "userId"));
    work["ownerName"] = user ? get_json_member(*user, "email") : Json();
    work["publicLikeCount"] = 0;
    work["publicLikedByMe"] = false;
    for (const char* key : optional_keys) work.emplace(key, nullptr);
    return work;
}

Json build_canvas_history_entry(const Json& canvas, std::size_t item_count, const Json& document)
{
    const Json* const project
        = find_by_id(get_json_array(document, "projects"), get_json_str(canvas, "projectId"));
    const Json& published = get_json_member(canvas, "published");
    const Json& updated = get_json_member(canvas, "updatedAt");
    return {
        {"aiCanvas", nullptr},
        {"id", get_json_member(canvas, "id")},
        {"userId", get_json_member(canvas, "ownerId")},
        {"projectId", get_json_member(canvas, "projectId")},
        {"projectAssignmentVersion", get_json_member(canvas, "projectAssignmentVersion")},
        {"reusedFromGenerationId", nullptr},
        {"modelId", "ai-canvas"},
        {"prompt", get_json_member(canvas, "title")},
        {"aspectRatio", "auto"},
        {"resolution", nullptr},
        {"quantity", item_count},
        {"status", "success"},
        {"errorMessage", nullptr},
        {"upstreamLatencyMs", nullptr},
        {"isFavorite", get_json_flag(canvas, "isFavorite")},
        {"isPublished", published.is_object()},
        {"publicLikeCount", 0},
        {"publicLikedByMe", false},
        {"adminPromoted", false},
        {"publishedAt", get_json_member(published, "at")},
        {"publicCategoryId", nullptr},
        {"publicCategoryCustomLabel", nullptr},
        {"publicProjectName",
            project ? get_json_member(*project, "name") : get_json_member(canvas, "publicProjectName")},
        // A canvas has this key as soon as anybody has chosen a type for it, if only "none".
        {"publicProjectType",
            canvas.contains("publicProjectType") ? canvas["publicProjectType"]
                : project                        ? get_json_member(*project, "projectType")
                                                 : Json()},
        {"publicDrawingType", get_json_member(canvas, "publicDrawingType")},
        {"ownerName", nullptr},
        {"createdAt", get_json_member(canvas, "createdAt")},
        {"submittedAt", updated},
        {"completedAt", updated},
        {"assets", Json::array()},
    };
}

CanvasEntryText::CanvasEntryText(const Json& entry)
    : before(json_value_to_string(entry))
{
    constexpr std::string_view key = "\"aiCanvas\":", nothing = "null";
    const std::size_t place = before.find(key) + key.size(); // no text of the user stands before it
    after = before.substr(place + nothing.size());
    before.resize(place);
}
