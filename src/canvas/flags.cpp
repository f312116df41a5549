#include "base/error.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "records/canvas_flags.h"

http::Response set_canvas_favorite(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json& favorite = get_json_member(body, "isFavorite");
    if (!favorite.is_boolean()) throw bad_request_error("参数无效");
    const Json patch{{"isFavorite", favorite}};
    return canvas_reply(
        200, *patch_canvas_flags(state, request.path("id"), patch, DeletedCanvases::hidden).text);
}

http::Response delete_canvas(AppState& state, const http::Request& request)
{
    const Json patch{{"historyDeleted", true}};
    const StoredDocument canvas
        = patch_canvas_flags(state, request.path("id"), patch, DeletedCanvases::hidden);
    return canvas_reply(200, *canvas.text, {{"ok", true}});
}

http::Response restore_canvas(AppState& state, const http::Request& request)
{
    const Json patch{{"historyDeleted", false}};
    return canvas_reply(
        200, *patch_canvas_flags(state, request.path("id"), patch, DeletedCanvases::included).text);
}
