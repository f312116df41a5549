// FLUX.2: a task that is asked for at an address of its own.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

http::Response order(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const std::string& given = get_json_str(order, "input_image");
    const std::string reference = given.empty() ? "" : base64_decode(given).value();
    PictureSize size{order.value("width", 0u), order.value("height", 0u)};
    // One side alone is not enough: an order with a width and no height is sized as if it had
    // named neither.
    if (size.width == 0 || size.height == 0) size = choose_picture_size(reference, 1024 * 1024);
    const std::string& prompt = get_json_str(order, "prompt");
    const Image picture
        = reference.empty() ? draw_picture(prompt, size) : edit_picture(prompt, reference, nullptr, size);
    // The picture is finished and stored before the task starts. Waiting only holds back its
    // address, for two steps of the pace.
    const std::string id = start_task(state, store_result(state, "jpg", encode_picture(picture)), 2);
    return http::json(
        200, {{"id", id}, {"polling_url", own_origin(state, request) + "/v1/get_result?id=" + id}});
}

http::Response query(AppState& state, const http::Request& request)
{
    const std::string id = request.query("id").value_or("");
    const std::string url = find_task_result(state, id);
    // An empty address is the one sign that a task still runs, so the progress stays at 0.4 until
    // the answer turns to Ready.
    if (url.empty())
        return http::json(200, {{"id", id}, {"status", "Pending"}, {"result", nullptr}, {"progress", 0.4}});
    return http::json(200, {{"id", id}, {"status", "Ready"}, {"result", {{"sample", url}}}});
}

}

std::vector<http::Route> flux2()
{
    // One handler serves all models. It doesn't look at the path, so the model's name changes
    // nothing in the picture.
    std::vector<http::Route> routes{{"GET", "/v1/get_result", query}};
    for (const char* path : {"/v1/flux-2-pro", "/v1/flux-2-max", "/v1/flux-2-flex", "/v1/flux-2-klein-4b",
             "/v1/flux-2-klein-9b"}) {
        routes.push_back({"POST", path, order});
    }
    return routes;
}
