#include "providers/submit.h"

#include "base/error.h"
#include "base/text.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/fit_pictures.h"
#include "providers/image_protocols.h"
#include "providers/output_size.h"
#include "providers/protocols.h"
#include "providers/video.h"

namespace {

SubmissionSettings read_settings(const Json& journal, const UpstreamRoute& route)
{
    const Json& options = get_json_object(journal, "nativeOptions");
    const std::string& resolution = get_json_str(journal, "resolution");
    const std::string& quality = get_json_str(options, "imageQuality");
    const OrderedSize size = choose_ordered_size(route, journal);

    SubmissionSettings settings;
    settings.prompt = require_str_field(journal, "prompt") + explain_sent_margins(journal);
    settings.size_text = size.pixels;
    settings.aspect_ratio = size.shape;
    settings.resolution = resolution.empty() ? "1K" : resolution;
    settings.follows_source = get_json_member(journal, "nativeOutputSize").is_string();
    settings.image_quality = quality.empty() ? "auto" : quality;
    settings.transparent_background = get_json_str(options, "imageBackground") == "transparent";
    return settings;
}

/// Refuses what the maker of the model's family wouldn't make as ordered.
void check_order(const Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    const ModelFamily& family = find_model_family(route);
    const std::size_t pictures = files.references.size();
    if (pictures > 0 && family.most_pictures == 0)
        throw upstream_rejected_error("该模型或接口不支持参考图，此次未发送收费请求，请选择其他模型");

    const ProviderProtocol& maker = find_provider_protocol(family.maker_protocol());
    const bool is_too_large = settings.resolution == "4K" && !settings.follows_source
        && (!family.makes("4K") || (pictures > 0 && !family.edits_at_4k));
    const char* refusal = is_too_large ? maker.refuses_4k : nullptr;
    if (!refusal && pictures > family.most_pictures) refusal = maker.refuses_pictures;
    if (refusal)
        throw upstream_rejected_error(replace_all(refusal, "{}", std::to_string(family.most_pictures)));
}

}

Json submit_generation_upstream(
    const GenerationFiles& files, const AppState& state, const UpstreamRoute& route, const Json& journal)
{
    if (get_json_str(route.extra, "mediaKind") == "video")
        return submit_video_upstream(files, state, route, journal);

    Submission submission{files, state, route, journal, read_settings(journal, route)};
    const auto order = find_provider_protocol(route.protocol).order;
    if (!order) {
        throw upstream_rejected_error("暂不支持模型协议 " + route.protocol + "，此次未发送收费请求");
    }
    check_order(submission);
    return order(submission);
}
