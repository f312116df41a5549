// Pictures and films from a chat: the result stands in the text. A stream tells first what is going on.
// Models whose names speak of neither only talk.

#include "base/text.h"
#include "file_store.h"
#include "films.h"
#include "image/decode.h"
#include "pictures.h"
#include "protocols.h"
#include "talker.h"

namespace {

// The picture is held as the bytes of an encoded image, not as an address; empty means that none
// was sent.
struct Order {
    std::string prompt;
    std::string picture;
};

// Only the last message counts. Its content is a bare text or a list of parts, of which the last
// text and the first picture are taken.
Order read_order(const Json& body)
{
    Order order;
    const Json& content = body.at("messages").back().at("content");
    if (content.is_string()) return {content, ""};
    for (const Json& part : content) {
        if (part.contains("text")) order.prompt = part["text"];
        if (part.contains("image_url") && order.picture.empty())
            order.picture = read_data_url(get_json_str(part["image_url"], "url"));
    }
    return order;
}

bool makes_pictures(const std::string& model)
{
    return contains_any(model, {"image", "banana"});
}

bool makes_films(const std::string& model)
{
    return contains_any(model, {"video", "seedance", "sora", "veo", "kling"});
}

// Pictures are tried first, so a name such as veo-image gives a picture. Whatever gets past that
// becomes a film, because answer calls this only for models that make one or the other.
std::string make_result(AppState& state, const std::string& model, const Order& order)
{
    if (makes_pictures(model)) {
        const PictureSize size = choose_picture_size(order.picture, 1024 * 1024);
        const Image picture = order.picture.empty()
            ? draw_picture(order.prompt, size)
            : edit_picture(order.prompt, order.picture, nullptr, size);
        return "![Generated Image](" + store_result(state, "", encode_picture(picture)) + ")";
    }
    const Image picture
        = order.picture.empty() ? draw_picture(order.prompt, {}) : decode_image_limited(order.picture);
    const std::string url = store_result(state, "", make_film(picture, picture, 4, 16.0 / 9));
    // The query behind the address does not hinder a download: read_result cuts it off at the
    // question mark.
    return "<video src='" + url + "?GoogleAccessId=demo&Expires=1790086400' controls></video>";
}

// The reason is null while more is to come and "stop" on the last event. The blank line at the end
// closes the event for the reader.
std::string event(const char* field, const std::string& text, const Json& reason)
{
    const Json value{{"object", "chat.completion.chunk"},
        {"choices", {{{"index", 0}, {"delta", {{field, text}}}, {"finish_reason", reason}}}}};
    return "data: " + json_value_to_string(value) + "\n\n";
}

http::Response answer(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string& model = get_json_str(body, "model");
    const Json& messages = body.at("messages");
    // A model that only talks gets the text of the first message and the whole list, so there has
    // to be at least one message.
    const std::string result = makes_pictures(model) || makes_films(model)
        ? make_result(state, model, read_order(body))
        : talk(get_json_str(messages[0], "content"), messages);
    take_time(state, 3);
    if (!get_json_flag(body, "stream")) {
        return http::json(200,
            {{"object", "chat.completion"},
                {"choices",
                    {{{"index", 0}, {"message", {{"role", "assistant"}, {"content", result}}},
                        {"finish_reason", "stop"}}}}});
    }
    // Both events and the end mark go out as one body after the wait, so the progress is not sent
    // ahead of the result.
    return http::bytes(200, "text/event-stream",
        event("reasoning_content", "生成进度: 40%\n", nullptr) + event("content", result, "stop")
            + "data: [DONE]\n\n");
}

}

std::vector<http::Route> chat()
{
    return {{"POST", "/v1/chat/completions", answer}};
}
