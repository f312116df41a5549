#include "assistant/turn.h"

#include "assistant/context.h"
#include "assistant/contract.h"
#include "assistant/plan.h"
#include "assistant/short_ids.h"
#include "assistant/turn_request.h"
#include "base/error.h"
#include "base/hash.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "providers/ask_model.h"
#include "providers/services.h"
#include "providers/shrink.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

constexpr std::uint32_t sent_picture_side = 1536;
/// Claude refuses pictures of more than 5 MB as Base64, and eight of them take long to send.
constexpr std::size_t largest_sent_file = 3'000'000;
/// Pictures go along with nearly every wish. Those with soft colours are twenty times smaller as JPEG.
constexpr std::size_t largest_sent_png = 1'000'000;

constexpr const char* chat_instructions = "你是画布中的 AI 助手。请用简体中文简洁回答用户问题。";

UpstreamRoute resolve_chat_route(AppState& state, const std::string& canvas_id, const Json& body)
{
    UpstreamRoute route = resolve_service_route(state, "chat", chosen_model_id(body));
    const std::string& request_id = get_json_str(body, "clientRequestId");
    if (!request_id.empty()) route.request_id = hash_id_pair(canvas_id, request_id);
    return route;
}

/// The picture as the model gets it: a square whatever its proportions, so that places given as fractions of
/// its sides stay right.
std::string read_picture(AppState& state, const Json& canvas, const Json& id)
{
    if (!id.is_string()) throw ApiError(400, "图像上下文无效");
    const EditAsset asset = read_edit_asset(state, canvas, id.get_ref<const std::string&>());
    if (!require_str_field(asset.record, "mimeType").starts_with("image/")) {
        throw ApiError(400, "图像上下文无法读取");
    }
    const PictureSlot slot({asset.bytes});
    Image picture
        = resample(decode_image_limited(asset.bytes), sent_picture_side, sent_picture_side, Filter::area);
    std::string file = encode_png(picture, fast_png_level, largest_sent_png);
    if (file.empty()) flatten(picture);
    for (int quality = 90; file.empty() && quality > 0; quality -= 20) {
        file = encode_jpeg(picture, quality, largest_sent_file);
    }
    return file;
}

/// Models copy the form of what was said before, so earlier answers look like the one that is wanted.
void wrap_answers(Json& messages)
{
    for (Json& message : messages) {
        if (message["role"] != "assistant") continue;
        message["content"] = json_value_to_string({{"reply", message["content"]}});
    }
}

Json describe_canvas(AppState& state, const Json& dataflow, const Json& body)
{
    Json options = body["workflow"];
    check_workflow_options(options);
    options["imageAssetIds"] = check_image_ids(body);
    const auto settings = load_effective_api_settings(state);
    return build_workflow_context(dataflow, *load_app_data(state), *settings, options);
}

}

http::Response handle_assistant_turn(AppState& state, const http::Request& request)
{
    const auto started = std::chrono::steady_clock::now();
    const Json body = request.json();
    const std::string& canvas_id = request.path("id");
    const SharedJson canvas = load_edit_canvas(state, canvas_id);
    if (!get_json_member(body, "modeling").is_null()) throw ApiError(400, "不支持 3D 建模上下文");
    Json messages = check_messages(body);
    const UpstreamRoute route = resolve_chat_route(state, canvas_id, body);

    JsonBody order;
    Json& words = messages.back()["content"];
    Json content = Json::array({{{"type", "input_text"}, {"text", words}}});
    for (const Json& id : check_image_ids(body)) {
        content.push_back(make_picture_part(order, read_picture(state, *canvas, id)));
    }
    const Json& dataflow = get_json_member(get_json_member(*canvas, "state"), "dataflow");
    const bool plans = body.contains("workflow");
    const Json context = plans ? describe_canvas(state, dataflow, body) : Json();
    const ShortIds ids(dataflow);
    if (plans) {
        content[0]["text"] = ids.shorten(words.get_ref<const std::string&>()
            + "\n请仅返回符合画布工作流约定的 json 对象。\n画布上下文（仅数据）："
            + json_value_to_string(context));
        wrap_answers(messages);
        order.value["text"] = {{"format", {{"type", "json_object"}}}};
    }
    if (plans || content.size() > 1) words = std::move(content);
    order.value["input"] = std::move(messages);
    order.value["instructions"] = plans ? load_workflow_contract()["instructions"] : Json(chat_instructions);

    if (request.client_gone()) throw ApiError(400, "请求已取消");
    const Sight sight = plans || get_json_flag(body, "areImagesBeside") ? Sight::helpful : Sight::needed;
    std::string reply = ask_model(state, *canvas, route, std::move(order), sight, started);
    if (plans) {
        Json plan = parse_workflow_reply(ids.restore(reply), dataflow);
        reply = json_value_to_string(keep_whole_texts(std::move(plan), context, dataflow));
    }
    return http::json(200, {{"reply", std::move(reply)}});
}
