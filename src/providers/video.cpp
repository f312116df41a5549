#include "providers/video.h"

#include <algorithm>

#include "base/error.h"
#include "base/number.h"
#include "base/text.h"
#include "providers/call.h"
#include "providers/film_families.h"
#include "providers/makers.h"
#include "providers/refusal.h"
#include "providers/video_order.h"
#include "records/running.h"

namespace {

constexpr std::string_view minimax_protocol = "minimax-v2-video-generation";
constexpr std::string_view seedance_protocol = "seedance2-openai-video-stream";

enum class OrderForm { minimax, chat, videos_api };

struct OrderWay {
    OrderForm form;
    std::string path;
};

OrderWay find_way(const UpstreamRoute& route)
{
    const bool is_minimax = route.protocol == minimax_protocol;
    std::string path = route_upstream_path_or(route, is_minimax ? minimax_video_path : "/v1/videos");
    if (is_minimax || path.ends_with(minimax_video_path)) return {OrderForm::minimax, std::move(path)};
    const bool is_chat = path.find("chat/completions") != std::string::npos;
    return {is_chat ? OrderForm::chat : OrderForm::videos_api, std::move(path)};
}

/// Whether the connection sells films as tasks. Those that sell Seedance only in a chat would refuse an order
/// for a task in many ways, of which not all are certain to be free.
bool has_film_tasks(const UpstreamRoute& route)
{
    const auto answer = ask_for_no_task(route, join_api_url(route.base, "/v1/videos/0"));
    if (answer && is_web_page(answer->headers)) return false;
    // Models from a relay's list have always gone there, and a missing path says so free of charge.
    if (!get_json_flag(route.extra, "isPerhapsInChat")) return true;
    return answer
        && (contains_any(ascii_lower(answer->body), {"task", "任务"})
            || (answer->status == 200 && contains_any(answer->body, {"\"status\""})));
}

/// A task would take references for frames, so they go out in a chat or not at all.
Json send_references(const VideoOrder& chat)
{
    const std::string way_out = "请把图像改接到“首帧”和“尾帧”";
    try {
        return send_video_chat(chat);
    } catch (const MissingPath&) {
        throw Unavailable("该中转站只接受首帧和尾帧，此次未发送收费请求；" + way_out);
    } catch (const Unavailable& refusal) {
        // Others speak of the key, of money or of the network.
        const bool is_of_path = refusal.answered == 404 || refusal.answered == 500;
        if (!is_of_path || !has_film_tasks(chat.route)) throw;
        throw Unavailable(refusal.message() + "；该中转站可能只接受首帧和尾帧，" + way_out);
    }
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

std::optional<http::Answer> ask_for_no_task(const UpstreamRoute& route, std::string url)
{
    http::Call question{.url = std::move(url), .timeout = std::chrono::seconds(20)};
    apply_route_headers(question, route);
    try {
        return send_upstream(std::move(question), ApiError(502, ""));
    } catch (const ApiError&) {
        return std::nullopt;
    }
}

const char* find_film_refusal(const UpstreamRoute& route)
{
    const Maker* const maker = find_maker(route.base);
    if (!maker || maker->films == route.protocol) return nullptr;
    return "程序不能直接向该服务商订购这个视频模型，此次未发送收费请求；请通过中转站使用";
}

PictureCount count_film_pictures(const UpstreamRoute& route)
{
    const OrderForm form = find_way(route).form;
    const auto chosen = as_unsigned(get_json_member(route.extra, "videoMaxReferenceImages"));
    const std::uint64_t limit = chosen.value_or(form == OrderForm::minimax ? 9 : 2);
    // The words of a chat say what its pictures are for.
    if (form == OrderForm::chat) return {.most = limit, .references = 2};
    if (form == OrderForm::minimax) return {.most = limit};
    const FilmFamily& family = find_film_family(route);
    // What may be sold in a chat takes references there.
    const std::uint64_t references
        = get_json_flag(route.extra, "isPerhapsInChat") ? 2 : family.least_references;
    return {family.least_pictures, std::min<std::uint64_t>(limit, family.max_pictures), references};
}

std::vector<OutputSize> list_film_shapes(const UpstreamRoute& route)
{
    const OrderForm form = find_way(route).form;
    if (form == OrderForm::minimax) return {{16, 9}, {9, 16}, {1, 1}, {4, 3}, {3, 4}, {21, 9}};
    const FilmFamily& family = find_film_family(route);
    const auto made = family.ratios.empty() ? family.sizes : family.ratios;
    std::vector<OutputSize> shapes;
    if (made.size() > 1) std::ranges::transform(made, std::back_inserter(shapes), &FilmSize::shape);
    // Of some makers relays drop the shape. A chat has it in its words.
    const bool is_told = made.empty() || form == OrderForm::chat;
    return shapes.empty() && is_told ? std::vector<OutputSize>{{16, 9}, {9, 16}} : shapes;
}

const char* find_last_frame_mode(const UpstreamRoute& route)
{
    const bool is_told = find_way(route).form == OrderForm::videos_api;
    return is_told ? find_film_family(route).mode_with_last_frame : nullptr;
}

void check_film_pictures(const UpstreamRoute& route, std::size_t count)
{
    const PictureCount taken = count_film_pictures(route);
    if (count < taken.least) throw ApiError(400, "当前模型由图像生成视频，请先接入一张图像");
    if (count <= taken.most) return;
    throw ApiError(400,
        taken.most == 0 ? "当前模型只由文字生成视频，不接受图像；请移除图像，或换用图生视频模型"
                        : "当前模型最多接入 " + std::to_string(taken.most) + " 张视频输入图像，当前为 "
                + std::to_string(count) + " 张");
}

Json submit_video_upstream(
    const GenerationFiles& files, const AppState& state, const UpstreamRoute& route, const Json& journal)
{
    const std::string& prompt = require_str_field(journal, "prompt");
    const std::string* const aspect_ratio = find_json_text(journal, {"/aspectRatio"});
    const Json& options = get_json_object(journal, "nativeOptions");
    const OrderWay way = find_way(route);

    if (const char* const refusal = find_film_refusal(route)) throw Unavailable(refusal);

    const VideoOrder order{.route = route,
        .files = files,
        .url = join_api_url(route.base, way.path),
        .prompt = prompt,
        .seconds = parse_u32_text(trim_end(get_json_str(journal, "resolution"), 's')),
        .aspect_ratio = aspect_ratio ? *aspect_ratio : "auto",
        .quality = get_json_str(options, "videoQuality"),
        .input_mode = get_json_str(options, "videoInputMode"),
        .images = files.references};
    if (way.form == OrderForm::minimax) return send_minimax_video(order);
    if (way.form == OrderForm::chat) return send_video_chat(order);
    const bool has_own_path = !get_json_str(route.extra, "upstreamPath").empty();
    if (route.protocol != seedance_protocol || has_own_path) return send_videos_api(order);

    VideoOrder chat = order;
    chat.url = join_api_url(route.base, "/v1/chat/completions");
    if (order.input_mode == "references") return send_references(chat);
    const auto send = [&](bool as_task) {
        // The user may have stopped it while the relay was asked.
        if (is_ordering_stopped(state, get_json_str(journal, "key")))
            throw upstream_rejected_error("请求已取消，未提交生成");
        return as_task ? send_videos_api(order) : send_video_chat(chat);
    };
    const bool has_tasks = has_film_tasks(route);
    try {
        return send(has_tasks);
    } catch (const MissingPath&) {
        // Nobody was asked: the relay has tasks after all, or only for other films.
    }
    return send(!has_tasks);
}

Json send_video_chat(const VideoOrder& order)
{
    JsonBody body;
    std::string words = order.prompt + "\n画幅比例：" + order.aspect_ratio;
    if (order.seconds) words += "\n时长：" + std::to_string(*order.seconds) + " 秒";
    Json content = Json::array({{{"type", "text"}, {"text", std::move(words)}}});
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
        Json value = parse_value(get_json_str(field, "value"));
        Json& place = body[*key];
        if (place.is_object() && value.is_object())
            place.update(value); // "metadata" may hold pictures already
        else
            place = std::move(value);
    }
}
