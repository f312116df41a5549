#include "canvas/common.h"

#include <algorithm>

#include "base/error.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"

http::Response canvas_reply(int status, const std::string& canvas_text, const Json& others)
{
    std::string body = "{\"canvas\":" + canvas_text;
    body += others.empty() ? "}" : "," + json_value_to_string(others).substr(1);
    return http::bytes(status, "application/json", std::move(body));
}

bool user_project_exists(const Json& app_data, std::string_view owner_id, const Json& project_id)
{
    if (project_id.is_null()) return true;
    const Json& projects = get_json_array(app_data, "projects");
    return project_id.is_string() && std::ranges::any_of(projects, [&](const Json& project) {
        return get_json_member(project, "id") == project_id && get_json_str(project, "userId") == owner_id;
    });
}

void check_canvas_assets_accessible(const AppState& state, std::string_view canvas_id,
    std::string_view owner_id, const Json& canvas_state, const Json& stored_state)
{
    std::set<std::string> ids, stored_ids;
    collect_referenced_asset_ids(canvas_state, ids);
    collect_referenced_asset_ids(stored_state, stored_ids);
    for (const std::string& id : ids) {
        if (stored_ids.contains(id)) continue;
        if (get_json_str(load_canvas_asset(state, canvas_id, id), "ownerId") != owner_id) {
            throw bad_request_error("画布中有不可访问的素材");
        }
    }
}
