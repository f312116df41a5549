#include "base/error.h"
#include "base/time.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

bool is_empty_state(const Json& canvas_state)
{
    return get_json_array(canvas_state, "items").empty() && get_json_array(canvas_state, "objects").empty()
        && get_json_array(get_json_member(canvas_state, "dataflow"), "nodes").empty();
}

}

http::Response publish_canvas(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string user = ensure_local_user(state);
    const Json& revision = get_json_member(body, "revision");
    const Json& publish = get_json_member(body, "publish");
    if (!as_unsigned(revision) || !publish.is_boolean()) throw bad_request_error("发布参数无效");

    const DataLock lock(state);
    const std::string& id = request.path("id");
    const StoredDocument stored = load_owned_canvas(state, id, user);
    if (!json_equal((*stored)["revision"], revision)) {
        return canvas_reply(409, *stored.text, {{"status", 409}});
    }
    Json canvas = *stored;
    if (publish.get<bool>()) {
        const Json& content = (*stored)["state"];
        if (is_empty_state(content)) throw bad_request_error("画布中还没有内容");
        check_canvas_assets_accessible(state, id, user, content);
        canvas["published"] = {{"at", format_now_rfc3339()}, {"revision", revision}, {"state", content}};
    } else {
        canvas["published"] = nullptr;
    }
    return canvas_reply(200, *save_canvas(lock, std::move(canvas)).text, {{"status", 200}});
}
