#include "providers/video.h"

#include <algorithm>

#include "base/error.h"
#include "base/number.h"
#include "base/text.h"
#include "providers/call.h"
#include "providers/video_order.h"

namespace {

constexpr std::string_view minimax_protocol = "minimax-v2-video-generation";

std::span<const FormFilePart> accepted_images(const GenerationFiles& files, const UpstreamRoute& route)
{
    const std::uint64_t limit
        = as_unsigned(get_json_member(route.extra, "videoMaxReferenceImages")).value_or(2);
    return std::span(files.references).first(std::min<std::uint64_t>({files.references.size(), limit, 14}));
}

Json parse_value(const std::string& text)
{
    try {
        return parse_json(text);
    } catch (const InternalError&) {
        return text;
    }
}

}

Json submit_video_upstream(const GenerationFiles& files, const UpstreamRoute& route, const Json& journal)
{
    const std::string& prompt = require_str_field(journal, "prompt");
    const std::string* const aspect_ratio = find_json_text(journal, {"/aspectRatio"});
    const Json& options = get_json_object(journal, "nativeOptions");
    const bool is_minimax = route.protocol == minimax_protocol;
    const std::string path = route_upstream_path_or(route, is_minimax ? minimax_video_path : "/v1/videos");

    const VideoOrder order{.route = route,
        .files = files,
        .url = join_api_url(route.base, path),
        .prompt = prompt,
        .seconds = parse_u32_text(trim_end(get_json_str(journal, "resolution"), 's')).value_or(6),
        .aspect_ratio = aspect_ratio ? *aspect_ratio : "auto",
        .quality = get_json_str(options, "videoQuality"),
        .input_mode = get_json_str(options, "videoInputMode"),
        .images = accepted_images(files, route)};
    if (is_minimax || path.ends_with(minimax_video_path)) return send_minimax_video(order);
    if (path.find("chat/completions") != std::string::npos) return send_video_chat(order);
    return send_videos_api(order);
}

Json send_video_chat(const VideoOrder& order)
{
    JsonBody body;
    Json content
        = Json::array({{{"type", "text"}, {"text", order.prompt + "\n画幅比例：" + order.aspect_ratio}}});
    for (const FormFilePart& image : order.images) {
        content.push_back({{"type", "image_url"}, {"image_url", {{"url", body.data_url(image)}}}});
    }
    body.value = {{"model", order.route.upstream_model_id}, {"stream", true},
        {"messages", Json::array({{{"role", "user"}, {"content", std::move(content)}}})}};
    return post_upstream_json(order.url, std::move(body), order.route);
}

void add_extra_fields(Json& body, const UpstreamRoute& route, std::span<const std::string_view> reserved)
{
    for (const Json& field : get_json_array(route.extra, "videoV1ExtraFormFields")) {
        const std::string* const key = find_json_text(field, {"/key"});
        if (!get_json_flag(field, "enabled") || !key) continue;
        if (std::ranges::find(reserved, *key) != reserved.end()) continue;
        body[*key] = parse_value(get_json_str(field, "value"));
    }
}
