#include "providers/submit.h"

#include <algorithm>

#include "base/error.h"
#include "providers/call.h"
#include "providers/image_protocols.h"
#include "providers/output_size.h"
#include "providers/video.h"

namespace {

struct Protocol {
    std::string_view id;
    SubmissionBuilder build;
};

constexpr Protocol protocols[] = {
    {"openai-v1-images-generations", build_openai_images_request},
    {"openai-v1-chat-image", build_openai_chat_image_request},
    {"openai-v1-responses-image", build_openai_responses_image_request},
    {"google-v1beta-image", build_google_generate_content_request},
    {"google-interactions-image", build_google_interactions_request},
    {"dashscope-native-image", build_dashscope_native_request},
    {"dashscope-image-edit", build_dashscope_edit_request},
    {"dashscope-image-inpaint", build_dashscope_edit_request},
    {"dashscope-image-super-resolution", build_dashscope_edit_request},
    {"dashscope-image-outpaint", build_dashscope_outpaint_request},
    {"volcengine-seedream-image", build_seedream_request},
    {"bfl-flux2-image", build_flux2_request},
    {"minimax-h3-image", build_minimax_image_request},
    {"apimart-v1-async-image", build_apimart_request},
    {"adai-v3-async-image", build_adai_request},
};

SubmissionSettings read_settings(const Json& journal, const UpstreamRoute& route)
{
    const Json& options = get_json_object(journal, "nativeOptions");
    const std::string& resolution = get_json_str(journal, "resolution");
    const std::string& quality = get_json_str(options, "imageQuality");
    const std::string* const aspect_ratio = find_json_text(journal, {"/aspectRatio"});

    SubmissionSettings settings;
    settings.prompt = require_str_field(journal, "prompt");
    settings.aspect_ratio = aspect_ratio ? *aspect_ratio : "auto";
    settings.resolution = resolution.empty() ? "1K" : resolution;
    settings.image_quality = quality.empty() ? "auto" : quality;
    settings.transparent_background = get_json_str(options, "imageBackground") == "transparent";

    // Edits of a canvas picture want exactly its size back.
    const std::string* const native_size = find_json_text(journal, {"/nativeOutputSize"});
    settings.size_text
        = native_size ? *native_size : output_size_text(settings.aspect_ratio, settings.resolution, route);
    return settings;
}

}

Json submit_generation_upstream(
    GenerationFiles& files, const AppState& state, const UpstreamRoute& route, const Json& journal)
{
    if (get_json_str(route.extra, "mediaKind") == "video")
        return submit_video_upstream(files, route, journal);

    Submission submission{files, state, route, journal, read_settings(journal, route)};
    const auto protocol = std::ranges::find(protocols, route.protocol, &Protocol::id);
    if (protocol == std::end(protocols)) {
        throw upstream_rejected_error("暂不支持模型协议 " + route.protocol + "，此次未发送收费请求");
    }
    return protocol->build(submission);
}
