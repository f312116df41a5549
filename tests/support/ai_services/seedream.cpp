// Seedream's pictures: drawn, edited and taken apart into layers, delivered inside the answer.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

http::Response generate(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const std::string& prompt = get_json_str(order, "prompt");
    const PictureSize size = parse_picture_size(get_json_str(order, "size"));
    const Json& given = get_json_member(order, "image");
    const std::string reference = given.is_array() && !given.empty() ? given[0]
        : given.is_string()                                          ? given
                                                                     : Json("");
    std::vector<Image> pictures;
    if (reference.empty()) {
        pictures.push_back(draw_picture(prompt, size));
    } else {
        const std::string picture = base64_decode(reference.substr(reference.find(',') + 1)).value();
        if (get_json_flag(order, "layer_decomposition"))
            pictures = split_layers(picture);
        else
            pictures.push_back(edit_picture(prompt, picture, nullptr, size));
    }
    Json data = Json::array();
    for (const Image& picture : pictures)
        data.push_back({{"b64_json", base64_encode(encode_picture(picture))}});
    take_time(state, 1);
    return http::json(200, {{"created", 1}, {"data", std::move(data)}});
}

}

std::vector<http::Route> seedream()
{
    return {{"POST", "/api/v3/images/generations", generate}};
}
