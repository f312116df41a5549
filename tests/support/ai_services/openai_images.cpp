// OpenAI's pictures: drawn and edited at once, delivered inside the answer.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

http::Response answer(AppState& state, const Image& picture)
{
    take_time(state, 1);
    return http::json(200,
        {{"created", 1}, {"data", Json::array({{{"b64_json", base64_encode(encode_picture(picture))}}})}});
}

http::Response generate(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    return answer(
        state, draw_picture(get_json_str(order, "prompt"), parse_picture_size(get_json_str(order, "size"))));
}

http::Response edit(AppState& state, const http::Request& request)
{
    std::string prompt, size, picture;
    std::optional<std::string> mask;
    const auto form = request.form();
    while (auto* const part = form->next()) {
        std::string content = part->read(UINT64_MAX).value();
        if (part->name == "prompt")
            prompt = std::move(content);
        else if (part->name == "size")
            size = std::move(content);
        else if (part->name == "mask")
            mask = std::move(content);
        else if (part->name.starts_with("image") && picture.empty())
            picture = std::move(content);
    }
    return answer(state, edit_picture(prompt, picture, mask ? &*mask : nullptr, parse_picture_size(size)));
}

http::Response list_models(AppState&, const http::Request&)
{
    Json models = Json::array();
    for (const char* id : {"gpt-image-2", "wan2.7-image-pro", "MiniMax-H3", "speech-3-hd", "gpt-5.5"}) {
        models.push_back({{"id", id}, {"object", "model"}});
    }
    return http::json(200, {{"object", "list"}, {"data", std::move(models)}});
}

}

std::vector<http::Route> openai_images()
{
    return {
        {"POST", "/v1/images/generations", generate},
        {"POST", "/v1/images/edits", edit},
        {"GET", "/v1/models", list_models},
    };
}
