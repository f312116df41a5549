#include <algorithm>
#include <iostream>

#include "canvas/common.h"
#include "canvas/handlers.h"
#include "canvas/tutorial.h"
#include "records/canvases.h"
#include "store/app_data.h"

http::Response list_canvases(AppState& state, const http::Request&)
{
    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    try {
        seed_tutorial_canvas(lock, user);
    } catch (const InternalError& error) {
        // A disk that cannot be written must not hide the canvases that are there.
        std::cerr << "无法写入教程画布：" + describe_for_log(error) + "\n";
    }
    UnreadableFiles unreadable;
    const auto canvases = list_user_canvases(state, user, DeletedCanvases::hidden, &unreadable);
    std::size_t size = 0;
    for (const auto& canvas : canvases) size += canvas->text_size + 1;
    std::string body = "{\"canvases\":[";
    body.reserve(body.size() + size + 2);
    for (const auto& canvas : canvases) {
        if (canvas != canvases.front()) body += ',';
        append_canvas_text(state, *canvas, body);
    }
    body += "],\"unreadable\":" + json_value_to_string(unreadable) + "}";
    return http::bytes(200, "application/json", std::move(body));
}

http::Response list_published_canvases(AppState& state, const http::Request&)
{
    UnreadableFiles unreadable;
    auto canvases = list_user_canvases(state, ensure_local_user(state), DeletedCanvases::hidden, &unreadable);
    std::erase_if(canvases,
        [](const auto& canvas) { return !get_json_member(canvas->fields, "published").is_object(); });
    std::ranges::stable_sort(canvases, std::greater(),
        [](const auto& canvas) { return get_json_str(get_json_member(canvas->fields, "published"), "at"); });

    Json entries = Json::array();
    for (const auto& canvas : canvases) {
        const Json& published = get_json_member(canvas->fields, "published");
        entries.push_back({{"id", get_json_member(canvas->fields, "id")},
            {"title", get_json_member(canvas->fields, "title")},
            {"publishedAt", get_json_member(published, "at")}, {"coverAssetId", canvas->published_cover},
            {"itemCount", canvas->published_item_count}});
    }
    return http::json(200, {{"canvases", std::move(entries)}});
}
