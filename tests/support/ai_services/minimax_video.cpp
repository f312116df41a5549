// MiniMax's videos: tasks that deliver an address.

#include "file_store.h"
#include "films.h"
#include "image/decode.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// Only a text with a colon is read as a ratio, like 16:9. Anything else, an empty text too, means
// the shape of the picture: 1200x800 gives 1.5.
double parse_ratio(const std::string& text, const Image& picture)
{
    if (text.find(':') == std::string::npos) return double(picture.width()) / picture.height();
    return read_ratio(text);
}

http::Response order(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    std::string prompt;
    // The film uses only the first and the last of these. A single picture is both, and those
    // between are left out.
    std::vector<Image> frames;
    for (const Json& item : order.at("content")) {
        if (item.contains("text")) prompt = item["text"];
        if (!item.contains("image_url")) continue;
        frames.push_back(decode_image_limited(read_data_url(get_json_str(item["image_url"], "url"))));
    }
    // front() and back() need at least one picture, so an order with text alone gets one drawn
    // from its prompt.
    if (frames.empty()) frames.push_back(draw_picture(prompt, {}));
    const std::string video = make_film(frames.front(), frames.back(), order.value("duration", 6),
        parse_ratio(get_json_str(order, "ratio"), frames.front()));
    // The film is ready before the task begins; the three steps only delay its address.
    return http::json(200, {{"task_id", start_task(state, store_result(state, "mp4", video), 3)}});
}

http::Response query(AppState& state, const http::Request& request)
{
    const std::string url = find_task_result(state, request.path("id"));
    Json task{{"id", request.path("id")}, {"status", url.empty() ? "running" : "succeeded"}};
    // The content appears only with the status succeeded, so a running task has no such field.
    if (!url.empty()) task["content"] = {{"url", url}};
    return http::json(200, {{"task", std::move(task)}});
}

/// A relay that answers as MiniMax's older service did.
http::Response query_relay(AppState& state, const http::Request& request)
{
    const std::string url = find_task_result(state, request.path("id"));
    Json reply{{"task_id", request.path("id")}, {"status", url.empty() ? "Processing" : "Success"},
        {"base_resp", {{"status_code", 0}, {"status_msg", "success"}}}};
    // Here the address stands at the top of the reply and not inside a task, and again only once
    // it is there.
    if (!url.empty()) reply["video_url"] = url;
    return http::json(200, reply);
}

}

std::vector<http::Route> minimax_video()
{
    // Both ways share the handler for orders and differ only in how a query is answered.
    return {
        {"POST", "/v2/video_generation", order},
        {"GET", "/v2/query/video_generation/{id}", query},
        {"POST", "/api/minimax/v2/video_generation", order},
        {"GET", "/api/minimax/v2/query/video_generation/{id}", query_relay},
    };
}
