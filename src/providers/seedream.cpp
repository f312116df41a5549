#include "base/number.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "providers/call.h"
#include "providers/image_protocols.h"

namespace {

/// A single picture that is to lose its background must reach this provider as a PNG.
const std::vector<FormFilePart>& prepare_references(const Submission& submission)
{
    GenerationFiles& files = submission.files;
    if (!submission.settings.transparent_background || files.references.size() != 1) return files.references;
    if (files.prepared.empty()) {
        FormFilePart png = files.references.front();
        png.content_type = "image/png";
        const PictureSlot slot({*png.bytes});
        png.bytes = std::make_shared<const std::string>(
            encode_png(decode_image_limited(*png.bytes, large_pixel_cap)));
        files.prepared.push_back(std::move(png));
    }
    return files.prepared;
}

}

Json order_seedream(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    if (settings.resolution == "4K" || files.references.size() > 10) {
        throw upstream_rejected_error("当前 Seedream 支持 1K / 2K，参考图最多 10 张");
    }
    const auto& references = prepare_references(submission);
    JsonBody body;
    body.value = {{"model", route.upstream_model_id}, {"prompt", settings.prompt},
        {"size", settings.size_text}, {"response_format", "b64_json"}, {"watermark", false}};
    if (references.size() == 1) {
        body.value["image"] = body.data_url(references.front());
    } else {
        for (const FormFilePart& reference : references)
            body.value["image"].push_back(body.data_url(reference));
    }
    const Json& options = get_json_object(journal, "nativeOptions");
    if (get_json_str(options, "imageOperation") == "layers") {
        const auto most_layers = parse_u32_text(get_json_str(options, "layerMaxImages"));
        body.value["layer_decomposition"] = true;
        body.value["layer_decomposition_options"] = {{"max_images", most_layers.value_or(30)}};
    }
    if (settings.transparent_background) {
        body.value["background"] = "transparent";
        body.value["output_format"] = "png";
    }
    return post_upstream_json(join_api_url(route.base, "/api/v3/images/generations"), std::move(body), route);
}
