#include "providers/route.h"

#include <algorithm>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/url.h"
#include "models/relay.h"
#include "providers/auth_headers.h"
#include "providers/makers.h"

namespace {

UpstreamRoute build_upstream_route(
    const Json& model_view, const ResolvedModelRoute& resolved, std::string_view model_id)
{
    UpstreamRoute route;
    route.base = check_api_base_url(resolved.base_url);
    route.request_id = new_uuid();
    route.api_key = resolved.api_key;
    route.protocol = resolved.protocol.empty() ? "openai-v1-images-generations" : resolved.protocol;
    const Maker* const maker = find_maker(route.base);
    if (maker) route.protocol = maker->picture_protocol(route.protocol);
    route.auth_headers = build_auth_headers(resolved.auth, route.api_key, route.protocol, route.base);
    route.upstream_model_id = resolved.upstream_model_id.empty() ? model_id : resolved.upstream_model_id;
    route.connection_id = resolved.connection_id;
    route.extra = model_view;
    route.extra["maxReferenceImageBytes"] = resolved.max_image_bytes;
    route.extra["routeImagePricesYuan"] = resolved.image_prices_yuan;
    route.extra["routeResolutions"] = resolved.resolutions;
    route.extra["isPerhapsInChat"] = resolved.is_perhaps_in_chat;
    // Models know the paths of relays.
    if (!resolved.has_path_of_model || maker) route.extra["upstreamPath"] = nullptr;
    return route;
}

/// The host that an address leads to, with its port: scheme and path can be written in several ways. A relay
/// with two hosts is one gateway.
std::string host_of(std::string_view address)
{
    const auto url = parse_http_url(address);
    if (!url) return {};
    if (url->origin() == relay_provider().main_endpoint) return host_of(relay_provider().regional_endpoint);
    return url->host + ":" + std::to_string(url->port);
}

/// The connection that a snapshot names. When that was deleted or leads elsewhere by now, its host then tells
/// who has the work, and the newest connection to it serves: new ones are put at the end.
const Json* find_stored_connection(const EffectiveSettings& settings, const Json& snapshot)
{
    const std::string_view address = strip_api_address(get_json_str(snapshot, "base"));
    const std::string host = host_of(address);
    const auto serves = [&](const Json& connection) {
        return !host.empty() && host_of(get_json_str(connection, "baseUrl")) == host
            && !get_trimmed_str(connection, "apiKey").empty();
    };
    const Json& id = get_json_member(snapshot, "relayId");
    if (id.is_string()) {
        const Json* const named = settings.find_connection(id.get_ref<const std::string&>());
        if (named && serves(*named)) return named;
    }
    const Json* newest = nullptr;
    bool has_address = false;
    for (const Json& connection : get_json_array(settings.settings(), "connections")) {
        if (!serves(connection)) continue;
        // Some hosts have several gateways.
        const bool is_same = strip_api_address(get_json_str(connection, "baseUrl")) == address;
        if (has_address && !is_same) continue;
        newest = &connection;
        has_address = is_same;
        // Work recorded by older versions names no connection; those have ids of this form today.
        if (is_same && !id.is_string() && get_json_str(connection, "id").starts_with("legacy_")) break;
    }
    return newest;
}

/// Whether the model's own path counts over that connection, as for an order: not where the route to it names
/// a protocol.
bool has_path_of_model(const EffectiveSettings& settings, const Json& connection, const std::string& model_id)
{
    const Json& routes = get_json_array(get_json_member(settings.settings(), "routes"), model_id);
    return std::ranges::none_of(routes, [&](const Json& route) {
        return get_json_str(route, "connectionId") == get_json_str(connection, "id")
            && !get_trimmed_str(route, "protocol").empty();
    });
}

const Json& find_model(const EffectiveSettings& settings, std::string_view id)
{
    static const Json none;
    const Json* const model = find_by_id(settings.models(), id);
    return model ? *model : none;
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
    return resolve_upstream_routes(*load_effective_api_settings(state), model_id);
}

std::vector<UpstreamRoute> resolve_upstream_routes(
    const EffectiveSettings& settings, std::string_view model_id)
{
    const auto model = resolve_model_route(settings, model_id);
    if (!model) throw ApiError(400, "该模型不可用或已被禁用");
    if (model->routes.empty()) {
        throw ApiError(503, "模型的 API 尚未配置或已停用，请检查“模型与服务”");
    }
    std::vector<UpstreamRoute> routes;
    for (const ResolvedModelRoute& resolved : model->routes) {
        try {
            routes.push_back(build_upstream_route(model->view, resolved, model_id));
        } catch (const InternalError&) {
            // A connection that cannot be called leaves the others in use.
            if (routes.empty() && &resolved == &model->routes.back()) throw;
        }
    }
    return routes;
}

UpstreamRoute resolve_upstream_route(AppState& state, std::string_view model_id)
{
    return std::move(resolve_upstream_routes(state, model_id).front());
}

UpstreamRoute resolve_stored_route(AppState& state, const Json& snapshot)
{
    const auto settings = load_effective_api_settings(state);
    const Json* const connection = find_stored_connection(*settings, snapshot);
    if (!connection) throw ApiError(503, "任务使用的模型或 API 已变更，请恢复原配置后查询");

    const std::string& model_id = get_json_str(snapshot, "modelId");
    const Json& model = find_model(*settings, model_id);
    const Json view = build_public_model_view(model);
    UpstreamRoute route
        = build_upstream_route(view, resolve_connection_route(*connection, model, snapshot), model_id);
    const Json& path = get_json_member(snapshot, "upstreamPath");
    // Snapshots of older versions do not tell the path. The model's is right while it has that protocol.
    const bool is_of_model = !path.is_string() && get_json_str(model, "protocol") == route.protocol
        && has_path_of_model(*settings, *connection, model_id);
    route.extra["upstreamPath"] = is_of_model ? get_json_member(view, "upstreamPath") : path;
    return route;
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
            for (UpstreamRoute& route : resolve_upstream_routes(*settings, get_json_str(model, "id"))) {
                if (route.protocol == protocol && get_json_member(route.extra, "canvasEnabled") != false) {
                    return std::move(route);
                }
            }
        } catch (const InternalError&) {
            // A model that cannot be reached is no candidate.
        }
    }
    throw ApiError(503, "请在“模型与服务”中配置并启用对应模型及 API");
}

Json build_route_snapshot(const UpstreamRoute& route, std::string_view model_id)
{
    return {{"base", route.base}, {"modelId", model_id}, {"protocol", route.protocol},
        {"relayId", make_optional_json_string(route.connection_id)},
        {"upstreamModelId", route.upstream_model_id},
        {"upstreamPath", get_json_str(route.extra, "upstreamPath")}};
}

std::string route_upstream_path_or(const UpstreamRoute& route, std::string_view default_path)
{
    const std::string& path = get_json_str(route.extra, "upstreamPath");
    return path.empty() ? std::string(default_path) : path;
}

std::string_view strip_api_address(std::string_view typed)
{
    std::string_view address = trim_end(trim_end(typed, '#'), '/');
    // A name follows these, behind the host.
    for (const std::string_view order : {"/services/aigc/", "/flux-2-"})
        address = address.substr(0, address.find(order, 8));
    if (address.ends_with(":generateContent")) address = address.substr(0, address.rfind('/'));
    for (const std::string_view order : {"/images/generations", "/images/edits", "/chat/completions",
             "/responses", "/videos", "/models", "/audio/speech", "/audio/transcriptions", "/interactions",
             "/t2a_v2", "/v2/video_generation", "/contents/generations/tasks"}) {
        if (address.ends_with(order)) return trim_end(address.substr(0, address.size() - order.size()), '/');
    }
    return address;
}

std::string check_api_base_url(std::string_view text)
{
    text = strip_api_address(text);
    const std::string_view address = trim(text);
    if (!has_scheme(address)) {
        throw InternalError("API 地址无效", InternalError("relative URL without a base"));
    }
    const bool is_web = equal_ignoring_ascii_case(address.substr(0, 5), "http:")
        || equal_ignoring_ascii_case(address.substr(0, 6), "https:");
    if (is_web && !parse_http_url(address))
        throw InternalError("API 地址无效", InternalError("invalid host"));
    if (!is_plain_http_url(address)) throw InternalError("API 地址无效，密钥请填写在 API 配置中");
    return std::string(text);
}
