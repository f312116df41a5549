#include "providers/protocols.h"

#include <algorithm>

#include "providers/image_protocols.h"
#include "providers/video.h"

namespace {

constexpr const char* seedream_limits = "当前 Seedream 支持 1K / 2K，参考图最多 {} 张";

constexpr ProviderProtocol protocols[] = {
    {.id = "openai-v1-images-generations",
        .order = order_openai_images,
        .ask = ask_videos_api,
        .takes_mask = true},
    {.id = "openai-v1-images-edits", .ask = ask_videos_api, .takes_mask = true},
    {.id = "openai-v1-chat-image",
        .order = order_openai_chat_image,
        .ask = ask_videos_api,
        .is_conversation = true},
    {.id = "openai-v1-responses-image",
        .order = order_openai_responses_image,
        .ask = ask_videos_api,
        .is_conversation = true},

    {.id = "google-v1beta-image",
        .order = order_google_generate_content,
        .ask = ask_videos_api,
        .refuses_4k = "该模型不支持 4K 输出，请选择 1K",
        .own_domain = "googleDomain",
        .own_key_header = "x-goog-api-key"},
    {.id = "google-interactions-image",
        .order = order_google_interactions,
        .ask = ask_google_interactions,
        .has_ended = has_google_interaction_ended,
        .refuses_4k = "该模型不支持 4K 输出，请选择 1K",
        .own_domain = "googleDomain",
        .own_key_header = "x-goog-api-key",
        .version_header = "Api-Revision",
        .version = "2026-05-20"},

    {.id = "dashscope-native-image",
        .order = order_dashscope_native,
        .ask = ask_dashscope,
        .has_ended = has_dashscope_ended,
        .refuses_4k = "该百炼模型或操作不支持 4K 输出",
        .order_by_relay = order_dashscope_by_relay},
    {.id = "dashscope-image-edit",
        .order = order_dashscope_edit,
        .ask = ask_dashscope,
        .has_ended = has_dashscope_ended,
        .takes_mask = true},
    {.id = "dashscope-image-inpaint",
        .order = order_dashscope_edit,
        .ask = ask_dashscope,
        .has_ended = has_dashscope_ended,
        .canvas_tool = "inpaint"},
    {.id = "dashscope-image-super-resolution",
        .order = order_dashscope_super_resolution,
        .ask = ask_dashscope,
        .has_ended = has_dashscope_ended},
    {.id = "dashscope-image-outpaint",
        .order = order_dashscope_outpaint,
        .ask = ask_dashscope,
        .has_ended = has_dashscope_ended,
        .adds_margins = true,
        .canvas_tool = "outpaint"},

    {.id = "volcengine-seedream-image",
        .order = order_seedream,
        .ask = ask_videos_api,
        .refuses_4k = seedream_limits,
        .refuses_pictures = seedream_limits,
        .order_by_relay = order_seedream_by_relay},
    {.id = "bfl-flux2-image",
        .order = order_flux2,
        .ask = ask_flux2,
        .has_ended = has_flux2_ended,
        .refuses_4k = "FLUX.2 最多支持约 400 万像素，请选择 1K 或 2K",
        .refuses_pictures = "该 FLUX.2 模型最多支持 {} 张参考图",
        .gives_polling_url = true,
        .order_by_relay = order_usual_openai_images,
        .key_header = "x-key"},
    {.id = "minimax-h3-image", .order = order_minimax_image, .ask = ask_videos_api},
    {.id = "apimart-v1-async-image", .order = order_apimart, .ask = ask_apimart},
    {.id = "adai-v3-async-image",
        .order = order_adai,
        .ask = ask_adai,
        .refuses_pictures = "ADAI 最多支持 {} 张参考图",
        .is_told_task_id = true},

    {.id = "minimax-v2-video-generation", .ask = ask_minimax_video, .find_path = find_minimax_video_path},
    {.id = "seedance2-openai-video-stream", .ask = ask_videos_api},
    {.id = "openai-chat-completions-video-stream", .ask = ask_videos_api},

    {.id = "fal-ai-segmentation",
        .ask = ask_videos_api,
        .key_header = "Authorization",
        .key_prefix = "Key",
        .canvas_tool = "subjectSelection"},
    {.id = "fal-ai-detection",
        .ask = ask_videos_api,
        .key_header = "Authorization",
        .key_prefix = "Key",
        .canvas_tool = "subjectList"},
};

constexpr ProviderProtocol unknown{.ask = ask_videos_api};

}

const ProviderProtocol& find_provider_protocol(std::string_view id)
{
    const auto row = std::ranges::find(protocols, id, &ProviderProtocol::id);
    return row == std::end(protocols) ? unknown : *row;
}
