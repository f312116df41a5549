// Seedream's pictures: drawn, edited and taken apart into layers, delivered inside the answer.

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// Without a picture the prompt is drawn. With one it is edited, unless layers are asked for; then
// prompt and size play no part in the result.
http::Response generate(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const std::string& prompt = get_json_str(order, "prompt");
    // The member may be a single text or a list, of which only the first entry is used.
    const std::string* const reference = find_json_text(order, {"/image", "/image/0"});
    const std::string picture = reference ? read_data_url(*reference) : "";
    const std::string& wanted = get_json_str(order, "size");
    PictureSize size = parse_picture_size(wanted);
    // A width of 0 means that no pair of sides was read, so the text is taken as a resolution
    // instead.
    if (size.width == 0) size = choose_picture_size(picture, pixels_of_resolution(wanted));
    std::vector<Image> pictures;
    if (picture.empty())
        pictures.push_back(draw_picture(prompt, size));
    else if (get_json_flag(order, "layer_decomposition"))
        pictures = split_layers(picture);
    else
        pictures.push_back(edit_picture(prompt, picture, nullptr, size));
    Json data = Json::array();
    // Layers may give several entries here; drawing and editing give exactly one.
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
