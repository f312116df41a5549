#include "base/error.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "records/canvases.h"
#include "store/app_data.h"

http::Response create_canvas(AppState& state, const http::Request& request)
{
    const Json body = request.optional_json().value_or(nullptr);
    const Json& asked = get_json_member(body, "projectId");
    const Json project_id = asked.is_string() ? asked : Json();

    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    if (!user_project_exists(*load_app_data(lock), user, project_id)) throw bad_request_error("项目不存在");
    return canvas_reply(201, *write_canvas(lock, new_canvas_document(user, project_id)).text);
}
