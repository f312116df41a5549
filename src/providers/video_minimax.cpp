#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/makers.h"
#include "providers/refusal.h"
#include "providers/video.h"
#include "providers/video_order.h"

namespace {

constexpr std::uint64_t max_body_bytes = 64 * 1024 * 1024;

/// Where MetaSo takes them. The catalog names this path for every connection.
constexpr std::string_view metaso_video_path = "/api/minimax/v2/video_generation";

constexpr std::string_view reserved_fields[] = {"model", "content", "resolution", "duration", "ratio"};

/// Videos and sounds that the form may bring besides pictures.
struct MediaKind {
    std::string_view field_name;
    std::string_view type_prefix;
    const char* element;
    const char* role;
};

constexpr MediaKind media_kinds[] = {
    {"referenceVideos", "video/", "video_url", "reference_video"},
    {"referenceAudios", "audio/", "audio_url", "reference_audio"},
};

Json build_content(const VideoOrder& order, bool as_references, JsonBody& body)
{
    Json content = Json::array({{{"type", "text"}, {"text", order.prompt}}});
    const auto add = [&](const char* element, const FormFilePart& file, const char* role) {
        content.push_back({{"type", element}, {element, {{"url", body.data_url(file)}}}, {"role", role}});
    };
    for (std::size_t i = 0; i < order.images.size() && (as_references || i < 2); ++i) {
        add("image_url", order.images[i],
            as_references ? "reference_image"
                : i == 0  ? "first_frame"
                          : "last_frame");
    }
    for (const MediaKind& kind : media_kinds) {
        int count = 0;
        for (const FormFilePart& file : order.files.form_files) {
            if (file.field_name != kind.field_name || !file.content_type.starts_with(kind.type_prefix))
                continue;
            if (++count > 3) throw upstream_rejected_error("MiniMax H3 最多支持 3 个参考视频和 3 个参考音频");
            if (as_references) add(kind.element, file, kind.role);
        }
    }
    return content;
}

bool lacks_path(const http::Answer& answer)
{
    if (answer.status != 200 && answer.status != 404) return false;
    if (is_web_page(answer.headers)) return true;
    try {
        return is_missing_path(answer.status, parse_json(answer.body));
    } catch (const InternalError&) {
        return answer.status == 404;
    }
}

/// `path` is the one that took the order.
std::string task_url(const UpstreamRoute& route, std::string path, const std::string& id)
{
    if (path.ends_with(minimax_video_path)) {
        path.resize(path.size() - minimax_video_path.size());
        path += "/v2/query/video_generation/";
    } else {
        path += "/query/";
    }
    return join_api_url(route.base, path + form_encode(id));
}

}

Json send_minimax_video(const VideoOrder& order)
{
    const bool as_references = order.input_mode == "references";
    const bool follows_image = !order.images.empty() && !as_references;
    JsonBody body;
    Json content = build_content(order, as_references, body);
    const bool has_picture = std::ranges::any_of(
        content, [](const Json& part) { return part["type"] == "image_url" || part["type"] == "video_url"; });
    // Only pictures and films have a shape to adapt to.
    const std::string free_ratio = has_picture ? "adaptive" : "16:9";
    body.value = {{"model", order.route.upstream_model_id}, {"content", std::move(content)},
        {"resolution", order.quality.empty() ? "768P" : order.quality},
        {"duration", order.seconds.value_or(6)},
        {"ratio", follows_image || order.aspect_ratio == "auto" ? free_ratio : order.aspect_ratio}};
    add_extra_fields(body.value, order.route, reserved_fields);
    if (body.size() > max_body_bytes) throw upstream_rejected_error("MiniMax H3 单次请求不能超过 64 MB");
    return post_upstream_json(order.url, std::move(body), order.route);
}

std::optional<std::string> order_minimax_2k_video(
    const UpstreamRoute& route, const std::string& source_task_id)
{
    constexpr std::string_view first_order = "video_generation";
    std::string path = route_upstream_path_or(route, minimax_video_path);
    if (path.ends_with(first_order)) path.resize(path.size() - first_order.size());
    http::Call call{
        .method = "POST", .url = join_api_url(route.base, path + "video_regeneration"), .paid = true};
    call.headers.add("Content-Type", "application/json");
    apply_route_headers(call, route);
    call.body = json_value_to_string({{"model", "MiniMax-H3"}, {"source_task_id", source_task_id},
        {"resolution", "2K"}, {"aigc_watermark", false}});
    const http::Answer answer = send_upstream(
        std::move(call), upstream_uncertain_error("2K 再生成连接中断，请核对原任务，勿重复提交"));
    Json reply;
    try {
        reply = parse_json(answer.body);
    } catch (const InternalError&) {
        throw upstream_uncertain_error("上游再生成响应无法识别；请核对上游任务，勿重复提交");
    }
    auto task_id = extract_upstream_task_id(route, reply);
    if (answer.status >= 200 && answer.status <= 299) return task_id;

    const std::string message = "2K 再生成失败（" + std::to_string(answer.status) + "）："
        + extract_upstream_error_text(reply, route);
    throw !task_id && is_free_failure(answer.status, reply) ? upstream_rejected_error(message)
                                                            : upstream_uncertain_error(message);
}

Json ask_minimax_video(const AppState&, const UpstreamRoute& route, const Json& task)
{
    std::string path = route_upstream_path_or(route, minimax_video_path);
    return get_upstream_json(task_url(route, std::move(path), get_json_str(task, "taskId")), route);
}

std::optional<std::string> find_minimax_video_path(const UpstreamRoute& route)
{
    std::vector<std::string> paths{route_upstream_path_or(route, minimax_video_path)};
    if (find_maker(route.base)) return paths.front();
    for (const std::string_view known : {minimax_video_path, metaso_video_path})
        if (known != paths.front()) paths.emplace_back(known);
    const auto takes_orders = std::ranges::find_if_not(paths, [&](const std::string& path) {
        const auto answer = ask_for_no_task(route, task_url(route, path, "0"));
        return answer && lacks_path(*answer); // whoever orders is told of all other faults
    });
    return takes_orders == paths.end() ? std::nullopt : std::optional(*takes_orders);
}
