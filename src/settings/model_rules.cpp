#include "settings/model_rules.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <string>

#include "base/error.h"
#include "base/text.h"
#include "models/effective.h"
#include "models/protocols.h"
#include "providers/protocols.h"

namespace {

constexpr std::size_t max_routes = 20;
constexpr std::size_t max_resolutions = 16;
constexpr std::size_t longest_upstream_id = 200;
constexpr double highest_price = 1'000'000;

Json parse_image_prices(const Json& value)
{
    Json prices = Json::object();
    for (const auto& [resolution, price] : value.items()) {
        if (const auto valid = parse_image_price(resolution, price)) prices[resolution] = *valid;
    }
    return prices;
}

Json parse_route(const std::set<std::string>& connections, std::string_view kind, const Json& value)
{
    const std::string connection = get_trimmed_str(value, "connectionId");
    if (connection.empty()) throw bad_request_error("线路缺少有效的连接 ID");
    if (!connections.contains(connection)) throw bad_request_error("指定的 API 连接不存在：" + connection);
    Json route = {{"connectionId", connection}};

    const std::string upstream_id = get_trimmed_str(value, "upstreamModelId");
    if (count_code_points(upstream_id) > longest_upstream_id) throw bad_request_error("上游模型 ID 过长");
    if (!upstream_id.empty()) route["upstreamModelId"] = upstream_id;

    const std::string protocol = get_trimmed_str(value, "protocol");
    if (!protocol.empty()) {
        if (!is_known_protocol(kind, protocol)) {
            throw bad_request_error("协议 " + protocol + " 不适用于当前模型分类");
        }
        route["protocol"] = protocol;
    }

    Json resolutions = parse_resolution_list(get_json_member(value, "resolutions"));
    if (!resolutions.empty()) route["resolutions"] = std::move(resolutions);
    if (kind == "image")
        route["imagePricesYuan"] = parse_image_prices(get_json_object(value, "imagePricesYuan"));
    return route;
}

}

bool is_known_protocol(std::string_view kind, std::string_view id)
{
    if (is_protocol_of_kind(kind, id)) return true;
    const ProviderProtocol& protocol = find_provider_protocol(id);
    return kind == "image" && (protocol.order || !protocol.canvas_tool.empty());
}

Json parse_model_routes(const Json& settings, std::string_view kind, const Json& value)
{
    if (!value.is_array()) throw bad_request_error("线路配置必须是数组");
    if (value.size() > max_routes) throw bad_request_error("单个模型最多绑定 20 条线路");
    std::set<std::string> connections;
    for (const Json& connection : get_json_array(settings, "connections")) {
        connections.insert(get_json_str(connection, "id"));
    }
    Json routes = Json::array();
    for (const Json& route : value) routes.push_back(parse_route(connections, kind, route));
    return routes;
}

Json parse_resolution_list(const Json& value)
{
    Json resolutions = Json::array();
    if (!value.is_array()) return resolutions;
    for (const Json& element : value) {
        std::string resolution = get_trimmed_str(element);
        if (!resolution.empty()) resolutions.push_back(std::move(resolution));
        if (resolutions.size() == max_resolutions) break;
    }
    return resolutions;
}

std::optional<double> parse_image_price(std::string_view resolution, const Json& value)
{
    if (resolution != "1K" && resolution != "2K" && resolution != "4K") return std::nullopt;
    if (!value.is_number()) return std::nullopt;
    const double price = value.get<double>();
    if (!(price >= 0 && price <= highest_price)) return std::nullopt;
    return std::round(price * 10'000) / 10'000;
}

void check_minimax_official_routes(const Json& settings, const Json& model, const Json& routes)
{
    const Json& connections = get_json_array(settings, "connections");
    for (const Json& route : routes) {
        const Json* const connection = find_by_id(connections, get_json_str(route, "connectionId"));
        if (!connection || is_connection_compatible(*connection, model, route)) continue;
        throw bad_request_error("MiniMax 官方 API 不支持模型 " + get_json_str(model, "label")
            + "，请选择支持该型号的 API，或设置正确的 MiniMax 上游型号");
    }
}
