#include "providers/ask_model.h"

#include <iostream>

#include "image/decode.h"
#include "providers/call.h"
#include "records/token_usage.h"

Json ask_model(AppState& state, const Json& canvas, const UpstreamRoute& route, JsonBody order,
    std::chrono::steady_clock::time_point started)
{
    order.value["model"] = route.upstream_model_id;
    order.value["store"] = false;
    order.value["stream"] = false;
    Json answer = post_upstream_json(join_api_url(route.base, "/v1/responses"), std::move(order), route);
    const auto duration
        = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - started);
    try {
        record_token_usage(state, canvas, {route.upstream_model_id, route.hosted, duration}, answer);
    } catch (const InternalError& error) {
        // The answer is paid, with its record or without.
        std::cerr << "无法记录模型用量：" + error.full_text() + "\n";
    }
    return answer;
}

Json make_picture_part(JsonBody& order, std::string picture)
{
    const std::string type(image_media_type(picture));
    const auto bytes = std::make_shared<const std::string>(std::move(picture));
    return {{"type", "input_image"}, {"image_url", order.data_url({.content_type = type, .bytes = bytes})}};
}
