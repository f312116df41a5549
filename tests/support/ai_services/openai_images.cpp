#include "base/hash.h"
#include "pictures.h"
#include "protocols.h"

namespace {

http::Response picture(const std::string& png)
{
    return http::json(200, {{"created", 0}, {"data", Json::array({{{"b64_json", base64_encode(png)}}})}});
}

http::Response generate(AppState&, const http::Request& request)
{
    const Json order = request.json();
    return picture(paint_picture(get_json_str(order, "prompt"), get_json_str(order, "size")));
}

/// Gives the first picture back, mirrored.
http::Response edit(AppState&, const http::Request& request)
{
    const auto form = request.form();
    while (auto* part = form->next()) {
        if (part->name.starts_with("image")) return picture(mirror_picture(*part->read(UINT64_MAX)));
    }
    return http::json(400, {{"error", {{"message", "no image"}}}});
}

}

std::vector<http::Route> openai_images()
{
    return {{"POST", "/v1/images/generations", generate}, {"POST", "/v1/images/edits", edit}};
}
