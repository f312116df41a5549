// Films at relays: /v1/videos. What a finished task looks like depends on the maker behind the relay:
//
//   sora…       no address at all: the film is fetched at /content, with the key
//   sora…pro    the same, and /content leads to the maker's storage
//   sora…turbo  the same, and /content answers with the film's address
//   …seedance…  a task with "result_url"
//   vidu…       a task of an older relay: the address stands in "fail_reason"
//   veo…        Google's form of a task
//   …Hailuo…    its address stands in "metadata", and is that of the relay's own /content
//   others      its address stands in "metadata"
//
// Only the sora models look at `input_reference`; the others take `images` or `image`. At /films stands what
// a relay has made of an order for its maker.

#include "base/text.h"
#include "file_store.h"
#include "films.h"
#include "image/decode.h"
#include "pictures.h"
#include "protocols.h"

namespace {

struct Order {
    std::string model;
    std::string prompt;
    std::string seconds;
    std::string size;
    std::string reference; // the picture itself
    std::string image;
};

Order read_json_order(const Json& body)
{
    const auto picture = [&](std::initializer_list<const char*> paths) {
        const std::string* const text = find_json_text(body, paths);
        return text ? read_data_url(*text) : ""; // or Base64 alone, as Kling wants it
    };
    return {get_json_str(body, "model"), get_json_str(body, "prompt"), get_json_str(body, "seconds"),
        get_json_str(body, "size"), picture({"/input_reference"}), picture({"/images/0", "/image"})};
}

Order read_form_order(const http::Request& request)
{
    Order order;
    const auto form = request.form();
    while (auto* const part = form->next()) {
        std::string content = part->read(UINT64_MAX).value();
        if (part->name == "model")
            order.model = std::move(content);
        else if (part->name == "prompt")
            order.prompt = std::move(content);
        else if (part->name == "seconds")
            order.seconds = std::move(content);
        else if (part->name == "size")
            order.size = std::move(content);
        else if (part->name == "input_reference" && part->file_name)
            order.reference = std::move(content);
        else if (part->name.starts_with("image") && !part->file_name && content.starts_with("data:"))
            order.image = read_data_url(content);
    }
    return order;
}

http::Response start_film(
    AppState& state, const Order& order, const std::string& given, int seconds, double ratio)
{
    const Image picture = given.empty() ? draw_picture(order.prompt, {}) : decode_image_limited(given);
    const std::string url = store_result(state, "mp4", make_film(picture, picture, seconds, ratio));
    const std::string id = order.model + "." + start_task(state, url, 3);
    return http::json(200,
        {{"id", id}, {"task_id", id}, {"object", "video"}, {"model", order.model}, {"status", "queued"},
            {"progress", 0}, {"created_at", 1790000000}});
}

double read_shape(const std::string& size)
{
    const PictureSize pixels = parse_picture_size(size);
    return pixels.width ? double(pixels.width) / pixels.height : 16.0 / 9;
}

http::Response order(AppState& state, const http::Request& request)
{
    const Order order = request.has_form() ? read_form_order(request) : read_json_order(request.json());
    const bool is_openai = order.model.starts_with("sora");
    return start_film(state, order, is_openai ? order.reference : order.image,
        std::max(2, std::atoi(order.seconds.c_str())), read_shape(order.size));
}

http::Response make(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Order order = read_json_order(body);
    double ratio = read_shape(order.size);
    if (body.contains("ratio")) {
        ratio = read_ratio(body["ratio"]);
    } else if (order.size.empty() && !order.image.empty()) {
        // Makers that are told no shape follow the first frame.
        const ImageSize frame = read_image_size(order.image, large_pixel_cap);
        ratio = double(frame.width) / frame.height;
    }
    return start_film(state, order, order.image, body.at("seconds"), ratio);
}

std::string find_film(AppState& state, const std::string& id)
{
    return find_task_result(state, id.substr(id.rfind('.', id.rfind('-')) + 1));
}

http::Response query(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    const std::string url = find_film(state, id);
    const bool is_done = !url.empty();
    const auto task = [&](Json data) {
        data["task_id"] = id;
        return http::json(200, {{"code", "success"}, {"message", ""}, {"data", std::move(data)}});
    };
    if (id.find("seedance") != std::string::npos) {
        return task({{"status", is_done ? "SUCCESS" : "IN_PROGRESS"}, {"progress", is_done ? "100%" : "40%"},
            {"result_url", url}, {"fail_reason", ""}, {"data", Json::object()}});
    }
    if (id.starts_with("vidu")) {
        return task({{"status", is_done ? "SUCCESS" : "IN_PROGRESS"}, {"progress", is_done ? "100%" : "40%"},
            {"fail_reason", url}, {"data", Json::object()}});
    }
    if (id.starts_with("veo")) {
        return task({{"status", is_done ? "succeeded" : "processing"}, {"url", url}, {"format", "mp4"},
            {"error", nullptr}, {"metadata", nullptr}});
    }
    Json video{{"id", id}, {"object", "video"}, {"status", is_done ? "completed" : "in_progress"},
        {"progress", is_done ? 100 : 40}};
    const bool is_behind_relay = id.find("Hailuo") != std::string::npos;
    const std::string content = own_origin(state, request) + "/v1/videos/" + id + "/content";
    if (is_done && !id.starts_with("sora")) video["metadata"] = {{"url", is_behind_relay ? content : url}};
    return http::json(200, video);
}

http::Response deliver(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    const std::string url = find_film(state, id);
    if (url.empty()) {
        return http::json(
            400, {{"error", {{"message", "Task is not completed yet"}, {"type", "invalid_request_error"}}}});
    }
    const std::string model = id.substr(0, id.find('.'));
    if (model.ends_with("turbo")) return http::json(200, {{"url", url}});
    if (model.ends_with("pro")) {
        http::Response response = http::text(302, "");
        response.headers.set("location", url);
        return response;
    }
    return http::bytes(200, "video/mp4", read_result(state, url));
}

}

std::vector<http::Route> relay_videos()
{
    return {
        {"POST", "/v1/videos", order},
        {"POST", "/films", make},
        {"GET", "/v1/videos/{id}", query},
        {"GET", "/v1/videos/{id}/content", deliver},
    };
}
