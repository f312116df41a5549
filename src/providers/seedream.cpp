#include "base/number.h"
#include "base/text.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/image_protocols.h"

namespace {

bool is_to_take_apart(const Json& journal)
{
    return get_json_str(get_json_member(journal, "nativeOptions"), "imageOperation") == "layers";
}

Json order_at(const std::string& url, const Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const ModelFamily& family = find_model_family(route);
    const bool takes_apart = is_to_take_apart(journal);
    JsonBody body;
    const bool is_named = takes_apart || settings.size_text == "auto"; // layers take no size in pixels
    body.value = {{"model", route.upstream_model_id}, {"prompt", settings.prompt},
        {"size", is_named ? family.nearest_resolution(settings.resolution) : settings.size_text},
        {"response_format", "b64_json"}, {"watermark", false}};
    if (files.references.size() == 1) {
        body.value["image"] = body.data_url(files.references.front());
    } else {
        for (const FormFilePart& reference : files.references)
            body.value["image"].push_back(body.data_url(reference));
    }
    if (takes_apart) {
        body.value["layer_decomposition"] = true;
        const std::string names
            = ascii_lower(route.upstream_model_id + " " + get_json_str(route.extra, "id"));
        if (contains_any(names, {"seedream-5-5", "seedream-5.5"})) {
            const Json& options = get_json_member(journal, "nativeOptions");
            const auto max_layers = parse_u32_text(get_json_str(options, "layerMaxImages"));
            body.value["layer_decomposition_options"] = {{"max_images", max_layers.value_or(30)}};
        }
    }
    if (settings.transparent_background) {
        body.value["background"] = "transparent";
        body.value["output_format"] = "png";
    }
    return post_upstream_json(url, std::move(body), route);
}

}

Json order_seedream(Submission& submission)
{
    return order_at(join_api_url(submission.route.base, "/api/v3/images/generations"), submission);
}

Json order_seedream_by_relay(Submission& submission)
{
    if (is_to_take_apart(submission.journal))
        throw upstream_rejected_error("中转接口不支持拆分图层，此次未发送收费请求，请改用火山方舟的接口");
    return order_at(route_url(submission.route, "/v1/images/generations"), submission);
}
