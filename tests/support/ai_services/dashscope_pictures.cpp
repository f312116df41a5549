// DashScope's own models. Qwen answers at once, wan with a task that delivers an address after a while.

#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// The last text and the first image of the message are taken. Without an image the picture is
// drawn from the prompt alone.
std::string paint(AppState& state, const Json& order)
{
    std::string prompt, reference;
    for (const Json& item : order.at("/input/messages/0/content"_json_pointer)) {
        if (item.contains("text")) prompt = item["text"];
        if (item.contains("image") && reference.empty())
            reference = read_data_url(get_json_str(item, "image"));
    }
    const std::string& wanted = get_json_str(get_json_object(order, "parameters"), "size");
    PictureSize size = parse_picture_size(wanted);
    // A width of 0 means that the wanted size was not read as width and height. It is then taken
    // as a resolution, and the size is chosen from its pixels and the reference.
    if (size.width == 0) size = choose_picture_size(reference, pixels_of_resolution(wanted));
    const Image picture
        = reference.empty() ? draw_picture(prompt, size) : edit_picture(prompt, reference, nullptr, size);
    // The extension only shapes the name; encode_picture is not told of it.
    return store_result(state, "jpg", encode_picture(picture));
}

// One choice with one image, in the same form for an immediate answer and for a finished task.
Json show_result(const std::string& url)
{
    return {
        {{"finish_reason", "stop"}, {"message", {{"role", "assistant"}, {"content", {{{"image", url}}}}}}}};
}

http::Response answer_at_once(AppState& state, const http::Request& request)
{
    const std::string url = paint(state, request.json());
    take_time(state, 1);
    return http::json(200, {{"output", {{"choices", show_result(url)}}}, {"request_id", "r1"}});
}

// Painting happens before the answer, so an order that cannot be painted fails here and not in
// query.
http::Response start(AppState& state, const http::Request& request)
{
    const std::string url = paint(state, request.json());
    return http::json(200,
        {{"output", {{"task_id", start_task(state, url, 2)}, {"task_status", "PENDING"}}},
            {"request_id", "r1"}});
}

// An empty address means that the time is not up yet. An id that cannot be read gives the same, so
// it stays RUNNING.
http::Response query(AppState& state, const http::Request& request)
{
    const std::string url = find_task_result(state, request.path("id"));
    Json output{{"task_id", request.path("id")}, {"task_status", url.empty() ? "RUNNING" : "SUCCEEDED"}};
    if (!url.empty()) output["choices"] = show_result(url);
    return http::json(200, {{"output", std::move(output)}, {"request_id", "r1"}});
}

}

std::vector<http::Route> dashscope_pictures()
{
    return {
        {"POST", "/api/v1/services/aigc/multimodal-generation/generation", answer_at_once},
        {"POST", "/api/v1/services/aigc/image-generation/generation", start},
        {"GET", "/api/v1/tasks/{id}", query},
    };
}
