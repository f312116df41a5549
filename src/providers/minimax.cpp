#include "providers/call.h"
#include "providers/image_protocols.h"

Json order_minimax_image(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    JsonBody body;
    body.value = {{"model", route.upstream_model_id}, {"prompt", settings.prompt}, {"n", 1},
        {"response_format", "url"}};
    // A shape has whole numbers only, which "1:1.414" lacks.
    const bool has_odd_shape = settings.aspect_ratio.find('.') != std::string::npos;
    if (has_odd_shape || settings.follows_source || get_json_member(journal, "sentFrame").is_object()) {
        body.value["size"] = settings.size_text;
    } else {
        const bool is_small = settings.resolution == "1K" || settings.resolution == "2K";
        body.value["size"] = "auto";
        body.value["aspect_ratio"] = settings.aspect_ratio;
        body.value["area"] = is_small ? settings.resolution : "4K";
    }
    for (const FormFilePart& reference : files.references) {
        body.value["images"].push_back({{"image_url", body.data_url(reference)}});
    }
    const char* const path = files.references.empty() ? "/v1/images/generations" : "/v1/images/edits";
    return post_upstream_json(join_api_url(route.base, path), std::move(body), route);
}
