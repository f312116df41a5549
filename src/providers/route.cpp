#include "providers/route.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/url.h"
#include "providers/auth_headers.h"

namespace {

UpstreamRoute build_upstream_route(
    const Json& model_view, const ResolvedModelRoute& resolved, std::string_view model_id)
{
    UpstreamRoute route;
    route.base = check_api_base_url(resolved.base_url);
    route.request_id = new_uuid();
    route.api_key = resolved.api_key;
    route.protocol = resolved.protocol.empty() ? "openai-v1-images-generations" : resolved.protocol;
    route.auth_headers = build_auth_headers(resolved.auth, route.api_key, route.protocol);
    route.upstream_model_id = resolved.upstream_model_id.empty() ? model_id : resolved.upstream_model_id;
    route.connection_id = resolved.connection_id;
    route.extra = model_view;
    route.extra["maxReferenceImageBytes"] = resolved.max_image_bytes;
    route.extra["routeImagePricesYuan"] = resolved.image_prices_yuan;
    if (resolved.protocol_overridden) route.extra["upstreamPath"] = nullptr;
    return route;
}

std::vector<UpstreamRoute> build_upstream_routes(const EffectiveSettings& settings, std::string_view model_id)
{
    const auto model = resolve_model_route(settings, model_id);
    if (!model) throw ApiError(400, "该模型不可用或已被禁用");
    if (model->routes.empty()) {
        throw ApiError(503, "模型的 API 尚未配置或已停用，请检查 AI 模型设置");
    }
    std::vector<UpstreamRoute> routes;
    for (const ResolvedModelRoute& resolved : model->routes) {
        routes.push_back(build_upstream_route(model->view, resolved, model_id));
    }
    return routes;
}

bool is_same_connection(const UpstreamRoute& route, const Json& relay_id)
{
    if (relay_id.is_string()) return route.connection_id == relay_id.get_ref<const std::string&>();
    // Work recorded by older versions names no connection; those have ids of this form today.
    return !route.connection_id || (relay_id.is_null() && route.connection_id->starts_with("legacy_"));
}

bool matches_snapshot(const UpstreamRoute& route, const Json& snapshot)
{
    const auto equal_where_named = [&](const char* key, const std::string& value) {
        const Json& named = get_json_member(snapshot, key);
        return !named.is_string() || named.get_ref<const std::string&>() == value;
    };
    return is_same_connection(route, get_json_member(snapshot, "relayId"))
        && get_json_str(snapshot, "base") == route.base && equal_where_named("protocol", route.protocol)
        && equal_where_named("upstreamModelId", route.upstream_model_id);
}

bool has_scheme(std::string_view address)
{
    const std::string text = ascii_lower(address);
    const std::size_t end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.");
    return end != std::string::npos && text[end] == ':' && text[0] >= 'a' && text[0] <= 'z';
}

}

std::vector<UpstreamRoute> resolve_upstream_routes(AppState& state, std::string_view model_id)
{
    return build_upstream_routes(*load_effective_api_settings(state), model_id);
}

UpstreamRoute resolve_upstream_route(AppState& state, std::string_view model_id, const Json* snapshot)
{
    std::vector<UpstreamRoute> routes = resolve_upstream_routes(state, model_id);
    const auto found = std::ranges::find_if(
        routes, [&](const UpstreamRoute& route) { return !snapshot || matches_snapshot(route, *snapshot); });
    if (found == routes.end()) {
        throw ApiError(503, "任务使用的模型或 API 已变更，请恢复原配置后查询");
    }
    return std::move(*found);
}

UpstreamRoute resolve_route_for_protocol(
    AppState& state, std::string_view protocol, std::optional<std::string_view> model_id)
{
    if (model_id) {
        UpstreamRoute route = resolve_upstream_route(state, *model_id);
        if (route.protocol != protocol) throw ApiError(400, "模型协议与任务不匹配");
        return route;
    }
    const auto settings = load_effective_api_settings(state);
    for (const Json& model : settings->models()) {
        try {
            for (UpstreamRoute& route : build_upstream_routes(*settings, get_json_str(model, "id"))) {
                if (route.protocol == protocol && get_json_member(route.extra, "canvasEnabled") != false) {
                    return std::move(route);
                }
            }
        } catch (const InternalError&) {
            // A model that cannot be reached is no candidate.
        }
    }
    throw ApiError(503, "请在 AI 模型设置中配置并启用对应模型及 API");
}

Json build_route_snapshot(const UpstreamRoute& route, std::string_view model_id)
{
    return {{"base", route.base}, {"modelId", model_id}, {"protocol", route.protocol},
        {"relayId", make_optional_json_string(route.connection_id)},
        {"upstreamModelId", route.upstream_model_id}};
}

std::string route_upstream_path_or(const UpstreamRoute& route, std::string_view default_path)
{
    const std::string& path = get_json_str(route.extra, "upstreamPath");
    return path.empty() ? std::string(default_path) : path;
}

std::string check_api_base_url(std::string_view text)
{
    const std::string_view address = trim(text);
    if (!has_scheme(address)) {
        throw InternalError("API 地址无效", InternalError("relative URL without a base"));
    }
    const bool is_web = equal_ignoring_ascii_case(address.substr(0, 5), "http:")
        || equal_ignoring_ascii_case(address.substr(0, 6), "https:");
    if (is_web && !parse_http_url(address))
        throw InternalError("API 地址无效", InternalError("invalid host"));
    if (!is_plain_http_url(address)) throw InternalError("API 地址无效，密钥请填写在 API 配置中");
    return std::string(trim_end(text, '/'));
}
