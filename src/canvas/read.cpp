#include "base/error.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

/// The canvas as it was when it was published.
Json shared_view(const Json& canvas)
{
    const Json& published = get_json_member(canvas, "published");
    if (published.is_null()) throw make_not_found_error("作品未发布");
    return {{"id", get_json_member(canvas, "id")}, {"ownerId", get_json_member(canvas, "ownerId")},
        {"title", get_json_member(canvas, "title")}, {"revision", get_json_member(published, "revision")},
        {"state", get_json_member(published, "state")}, {"publishedAt", get_json_member(published, "at")}};
}

}

http::Response get_canvas(AppState& state, const http::Request& request)
{
    const StoredDocument canvas = load_owned_canvas(state, request.path("id"), ensure_local_user(state));
    if (request.query("shared") == "1") {
        return http::json(200, {{"canvas", shared_view(*canvas)}, {"editable", false}});
    }
    if (request.query("review") == "1") {
        return canvas_reply(200, *canvas.text, {{"editable", false}, {"review", true}});
    }
    return canvas_reply(200, *canvas.text, {{"editable", true}});
}
