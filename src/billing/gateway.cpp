#include "billing/gateway.h"

#include "base/error.h"
#include "http/client.h"

namespace {

struct GatewayAnswer {
    int status;
    Json body;
};

GatewayAnswer ask_gateway(http::Call call)
{
    try {
        const http::Answer answer = http::send(std::move(call));
        return {answer.status, parse_json(answer.body)};
    } catch (const InternalError&) {
        throw ApiError(502, "暂时无法连接计费网关");
    }
}

}

Json call_billing_gateway(
    const AppState& state, const std::string& path, const std::string& token, const std::optional<Json>& body)
{
    const auto& address = state.shared<BillingGateway>().address;
    if (!address) throw ApiError(400, "此版本尚未配置计费网关");

    http::Call call{.url = *address + "/v1/" + path, .timeout = std::chrono::seconds(20)};
    call.follow_redirects = false;
    if (!token.empty()) call.headers.add("authorization", "Bearer " + token);
    if (body) {
        call.method = "POST";
        call.headers.add("content-type", "application/json");
        call.body = json_value_to_string(*body);
        call.paid = true; // it may be a purchase
    }
    GatewayAnswer answer = ask_gateway(std::move(call));
    if (answer.status >= 200 && answer.status < 300) return std::move(answer.body);
    const Json& message = get_json_member(answer.body, "message");
    throw ApiError(answer.status, message.is_string() ? message.get<std::string>() : "账户操作失败");
}
