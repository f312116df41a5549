#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/image_protocols.h"
#include "providers/output_size.h"

Json build_flux2_request(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const OutputSize size = parse_output_size(settings.size_text, settings.resolution);
    if (size.width < 64 || size.height < 64 || std::uint64_t(size.width) * size.height > 4'194'304) {
        throw upstream_rejected_error("FLUX.2 最多支持约 400 万像素，请选择 1K 或 2K");
    }
    const std::size_t most_references = route.upstream_model_id.starts_with("flux-2-klein") ? 4 : 8;
    if (files.references.size() > most_references) {
        throw upstream_rejected_error(
            "该 FLUX.2 模型最多支持 " + std::to_string(most_references) + " 张参考图");
    }
    JsonBody body;
    body.value = {{"prompt", settings.prompt}, {"width", size.width}, {"height", size.height}};
    for (std::size_t i = 0; i < files.references.size(); ++i) {
        const std::string key = i == 0 ? "input_image" : "input_image_" + std::to_string(i + 1);
        body.value[key] = body.data_url(files.references[i]);
    }
    const std::string url = route_url(route, "/v1/{model}");
    return post_upstream_json(
        replace_all(url, "{model}", form_encode(route.upstream_model_id)), std::move(body), route);
}
