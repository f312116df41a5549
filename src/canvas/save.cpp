#include "base/error.h"
#include "base/text.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

constexpr std::size_t longest_title = 100; // in characters

/// The checks that need no stored canvas.
void check_patch(const Json& patch)
{
    const ApiError invalid = bad_request_error("画布数据无效");
    if (!as_unsigned(get_json_member(patch, "revision"))) throw invalid;
    if (patch.contains("title")) {
        const std::string title = get_trimmed_str(patch["title"]);
        if (title.empty() || count_code_points(title) > longest_title) throw invalid;
    }
    if (get_json_flag(patch, "replaceDataflow")) {
        const Json& dataflow = get_json_member(get_json_member(patch, "state"), "dataflow");
        if (!get_json_member(dataflow, "nodes").is_array()
            || !get_json_member(dataflow, "links").is_array()) {
            throw bad_request_error("画布节点或连线数据不完整");
        }
    }
    if (patch.contains("state")) validate_canvas_state(patch["state"]);
}

void move_to_project(Json& canvas, const Json& project_id)
{
    if (!json_equal(get_json_member(canvas, "projectId"), project_id)) {
        const auto version = as_unsigned(get_json_member(canvas, "projectAssignmentVersion"));
        canvas["projectAssignmentVersion"] = version.value_or(0) + 1;
        canvas["publicProjectName"] = nullptr;
        canvas["publicProjectType"] = nullptr;
    }
    canvas["projectId"] = project_id;
}

}

http::Response patch_canvas(AppState& state, const http::Request& request)
{
    Json patch = request.json();
    const std::string user = ensure_local_user(state);
    check_patch(patch);

    const DataLock lock(state);
    const std::string& id = request.path("id");
    const StoredDocument stored = load_owned_canvas(state, id, user);
    if (!json_equal((*stored)["revision"], patch["revision"])) {
        return canvas_reply(409, *stored.text, {{"status", 409}});
    }
    Json canvas = copy_without(*stored, {"state"});
    if (patch.contains("projectId")) {
        if (!user_project_exists(*load_app_data(lock), user, patch["projectId"])) {
            throw bad_request_error("项目不存在");
        }
        move_to_project(canvas, patch["projectId"]);
    }
    if (patch.contains("title")) canvas["title"] = get_trimmed_str(patch["title"]);
    const Json& content = (*stored)["state"];
    if (!patch.contains("state")) {
        canvas["state"] = content;
    } else {
        check_canvas_assets_accessible(state, id, user, patch["state"], content);
        Json& changes = patch["state"];
        canvas["state"] = get_json_flag(patch, "replaceDataflow")
            ? merge_json_values(copy_without(content, {"dataflow"}), std::move(changes))
            : merge_json_values(content, std::move(changes));
    }
    return canvas_reply(200, *save_canvas(lock, std::move(canvas)).text, {{"status", 200}});
}
