// OpenAI's pictures: drawn and edited at once, delivered inside the answer.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// Both routes end here, with one picture as Base64 inside the JSON. encode_picture decides between
// PNG and JPEG by the picture's transparency.
http::Response answer(AppState& state, const Image& picture)
{
    take_time(state, 1);
    return http::json(200,
        {{"created", 1}, {"data", Json::array({{{"b64_json", base64_encode(encode_picture(picture))}}})}});
}

/// Without a size the model chooses one of three.
PictureSize read_size(std::string_view text, std::string_view picture)
{
    // parse_picture_size gives zeros for what it can't read, such as "auto" or an empty text.
    const PictureSize size = parse_picture_size(text);
    if (size.width != 0) return size;
    // Only the shape matters here. A picture of 1600x900 gives 1360x768, and 1360 is more than 768
    // * 1.2, so the answer is 1536x1024. With no picture the shape counts as square, which gives
    // 1024x1024.
    const PictureSize like = choose_picture_size(picture, 1024 * 1024);
    if (like.width > like.height * 1.2) return {1536, 1024};
    if (like.height > like.width * 1.2) return {1024, 1536};
    return {1024, 1024};
}

http::Response generate(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    return answer(
        state, draw_picture(get_json_str(order, "prompt"), read_size(get_json_str(order, "size"), "")));
}

http::Response edit(AppState& state, const http::Request& request)
{
    std::string prompt, size, picture;
    std::optional<std::string> mask;
    const auto form = request.form();
    // Parts may come in any order, so they are collected before anything is drawn. Of the parts
    // whose names start with "image", the first that isn't empty is edited; later ones are read
    // and dropped.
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
    // A null mask lets edit_picture mark a place itself. The size is worked out only now because
    // it may depend on the picture.
    return answer(state, edit_picture(prompt, picture, mask ? &*mask : nullptr, read_size(size, picture)));
}

http::Response list_models(AppState&, const http::Request&)
{
    Json models = Json::array();
    // A fixed list: neither generate nor edit compares the ordered model with it.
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
