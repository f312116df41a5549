#include "providers/services.h"

#include "base/error.h"
#include "base/ids.h"
#include "models/services.h"
#include "providers/auth_headers.h"

namespace {

Json find_connection(AppState& state, std::string_view kind, std::optional<std::string_view> model_id)
{
    const auto settings = load_effective_api_settings(state);
    std::optional<std::string> mark_model;
    if (kind == "mark") {
        mark_model = resolve_mark_model_id(*settings);
        if (mark_model) {
            model_id = *mark_model;
        } else {
            kind = "chat";
        }
    }
    if (auto connection = resolve_service_connection(*settings, kind, model_id))
        return std::move(*connection);
    if (model_id && resolve_service_connection(*settings, kind)) {
        throw ApiError(400, "所选模型不可用，请重新选择模型");
    }
    throw ApiError(503, "声音或对话服务未启用，或没有可用的 API，请检查模型与 API 配置");
}

}

UpstreamRoute resolve_service_route(
    AppState& state, std::string_view kind, std::optional<std::string_view> model_id)
{
    UpstreamRoute route;
    route.extra = find_connection(state, kind, model_id);
    route.protocol = kind == "mark" ? "chat" : kind;
    route.request_id = new_uuid();
    route.base = check_api_base_url(require_str_field(route.extra, "baseUrl"));
    route.api_key = require_str_field(route.extra, "apiKey");
    route.auth_headers = build_auth_headers(route.extra, route.api_key, route.protocol, route.base);
    route.upstream_model_id = require_str_field(route.extra, "modelId");
    const std::string& connection_id = get_json_str(route.extra, "apiId");
    if (!connection_id.empty()) route.connection_id = connection_id;
    return route;
}
