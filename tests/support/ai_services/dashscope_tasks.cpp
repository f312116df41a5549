// DashScope's wan models: a task that delivers an address after a while.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// The picture is made and stored at once; only its delivery waits. The address has to exist first
// because start_task takes the file name from it.
http::Response order(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    std::string prompt, reference;
    for (const Json& item : order.at("/input/messages/0/content"_json_pointer)) {
        if (item.contains("text")) prompt = item["text"];
        if (item.contains("image") && reference.empty()) reference = item["image"];
    }
    // The size comes from the order alone; the reference has no say in it.
    const PictureSize size = parse_picture_size(get_json_str(order.at("parameters"), "size"));
    // Everything up to the comma is cut: data:image/png;base64,AAAA leaves AAAA. Without a comma,
    // npos + 1 wraps to 0 and the whole text is decoded.
    const Image picture = reference.empty()
        ? draw_picture(prompt, size)
        : edit_picture(
            prompt, base64_decode(reference.substr(reference.find(',') + 1)).value(), nullptr, size);
    const std::string url = store_result(state, "jpg", encode_picture(picture));
    return http::json(
        200, {{"output", {{"task_id", start_task(state, url, 2)}, {"task_status", "PENDING"}}}});
}

http::Response query(AppState& state, const http::Request& request)
{
    const std::string url = find_task_result(state, request.path("id"));
    Json output{{"task_id", request.path("id")}, {"task_status", url.empty() ? "RUNNING" : "SUCCEEDED"}};
    // The choices appear only together with SUCCEEDED; a running task has none.
    if (!url.empty())
        output["choices"] = {{{"message", {{"content", {{{"type", "image"}, {"image", url}}}}}}}};
    return http::json(200, {{"output", std::move(output)}});
}

}

std::vector<http::Route> dashscope_tasks()
{
    return {
        {"POST", "/api/v1/services/aigc/image-generation/generation", order},
        {"GET", "/api/v1/tasks/{id}", query},
    };
}
