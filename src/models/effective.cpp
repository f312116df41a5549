#include "models/effective.h"

#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "models/migrate.h"

namespace {

/// What a hosted account can call.
constexpr std::string_view hosted_protocols[] = {
    "minimax-v2-video-generation",
    "openai-audio-transcriptions",
    "openai-chat-completions-video-stream",
    "openai-v1-images-generations",
    "minimax-t2a",
    "openai-responses",
    "volcengine-seedream-image",
};

constexpr std::string_view minimax_hosts[]
    = {"api.minimax.io", "api.minimaxi.com", "api.minimax.cn", "api.minimax.chat"};

constexpr std::string_view service_auth_modes[] = {"bearer", "api-key", "x-api-key", "custom-header"};

void restrict_to_hosted_models(Json& settings, const Json& hosted_models)
{
    for (Json& model : settings["models"]) {
        if (!model.is_object()) continue;
        model["enabled"] = is_json_value_in_list(get_json_member(model, "upstreamModelId"), hosted_models)
            && std::ranges::count(hosted_protocols, get_json_str(model, "protocol"));
    }
    settings["routes"] = Json::object();
}

std::string upstream_model_id(const Json& route, const Json& model)
{
    const std::string& model_id = get_json_str(model, "id");
    return get_trimmed_str(route, "upstreamModelId", get_trimmed_str(model, "upstreamModelId", model_id));
}

/// The catalog names the path of a chat for films of Seedance. Few relays sell them so, and those are found
/// out before an order (providers/video.cpp).
bool has_path_of_few(const Json& model)
{
    return get_json_flag(model, "builtin")
        && get_json_str(model, "protocol") == "seedance2-openai-video-stream"
        && get_json_str(get_json_member(model, "extra"), "upstreamPath") == "/v1/chat/completions";
}

std::string_view capability_of(std::string_view kind)
{
    if (kind == "chat") return "text";
    return kind == "video" || kind == "audio" ? kind : "image";
}

/// The effective settings of the latest document, which is not kept alive. Used under the data lock only.
struct LatestSettings {
    std::weak_ptr<const Json> document;
    std::shared_ptr<const EffectiveSettings> settings;
};

}

EffectiveSettings::EffectiveSettings(const Json& document)
    : settings_(read_api_settings_v2(document))
    , canvas_defaults_(
          get_json_member(get_json_member(document, "globalProviderSettings"), "canvasModelDefaults"))
{
    const Json& hosted_models = get_json_member(document, "hostedModels");
    hosted_ = hosted_models.is_array();
    if (hosted_) restrict_to_hosted_models(settings_, hosted_models);

    for (const Json& model : models()) {
        if (get_json_flag(model, "enabled")) enabled_models_.try_emplace(get_json_str(model, "id"), &model);
    }
    for (const Json& connection : get_json_array(settings_, "connections")) {
        connections_.try_emplace(get_json_str(connection, "id"), &connection);
    }
}

const Json* EffectiveSettings::find_enabled_model(std::string_view id) const
{
    const auto found = enabled_models_.find(id);
    return found == enabled_models_.end() ? nullptr : found->second;
}

const Json* EffectiveSettings::find_connection(std::string_view id) const
{
    const auto found = connections_.find(id);
    return found == connections_.end() ? nullptr : found->second;
}

std::shared_ptr<const EffectiveSettings> load_effective_api_settings(const DataLock& lock)
{
    const SharedJson document = load_and_migrate_model_settings(lock);
    auto& latest = lock.state().shared<LatestSettings>();
    if (!latest.settings || latest.document.lock() != document) {
        latest.settings = std::make_shared<const EffectiveSettings>(*document);
        latest.document = document;
    }
    return latest.settings;
}

std::shared_ptr<const EffectiveSettings> load_effective_api_settings(AppState& state)
{
    const DataLock lock(state);
    return load_effective_api_settings(lock);
}

ResolvedModelRoute resolve_connection_route(const Json& connection, const Json& model, const Json& route)
{
    const std::string protocol = get_trimmed_str(route, "protocol");
    const bool is_perhaps_in_chat = protocol.empty() && has_path_of_few(model);
    return {
        .connection_id = get_json_str(connection, "id"),
        .base_url = get_json_str(connection, "baseUrl"),
        .api_key = get_json_str(connection, "apiKey"),
        .auth = {
            {"authMode", get_trimmed_str(connection, "authMode", "bearer")},
            {"authHeaderName", get_json_member(connection, "authHeaderName")},
            {"authHeaderPrefix", get_json_member(connection, "authHeaderPrefix")},
        },
        .upstream_model_id = upstream_model_id(route, model),
        .protocol = protocol.empty() ? get_json_str(model, "protocol") : protocol,
        .has_path_of_model = protocol.empty() && !is_perhaps_in_chat,
        .is_perhaps_in_chat = is_perhaps_in_chat,
        .resolutions = get_json_member(route, "resolutions"),
        .image_prices_yuan = get_json_member(route, "imagePricesYuan"),
        .max_image_bytes = get_json_member(connection, "maxImageBytes"),
    };
}

std::optional<ResolvedModel> resolve_model_route(const EffectiveSettings& settings, std::string_view model_id)
{
    const Json* model = settings.hosted() ? nullptr : settings.find_enabled_model(model_id);
    if (!model) return std::nullopt;

    ResolvedModel resolved{build_public_model_view(*model), {}};
    for (const Json& route : get_json_array(get_json_member(settings.settings(), "routes"), model_id)) {
        const Json* connection = settings.find_connection(get_json_str(route, "connectionId"));
        if (connection && is_connection_usable(*connection, *model)
            && is_connection_compatible(*connection, *model, route)) {
            resolved.routes.push_back(resolve_connection_route(*connection, *model, route));
        }
    }
    return resolved;
}

Json build_public_model_view(const Json& model)
{
    const std::string& kind = get_json_str(model, "kind");
    Json view = {
        {"providerProtocol", get_json_member(model, "protocol")},
        {"mediaKind", kind == "video" ? "video" : "image"},
        {"capabilities", Json::array({capability_of(kind)})},
        {"imagePricesYuan", Json::object()},
    };
    for (const char* key :
        {"id", "label", "description", "protocol", "upstreamModelId", "resolutions", "enabled"}) {
        view[key] = get_json_member(model, key);
    }
    for (const char* key : {"localEditEnabled", "maxReferenceImages"}) {
        if (model.is_object() && model.contains(key)) view[key] = model[key];
    }
    view.update(get_json_object(model, "extra"));
    return view;
}

bool is_connection_usable(const Json& connection, const Json& model)
{
    const std::string& base_url = get_json_str(connection, "baseUrl");
    if (!get_json_flag(connection, "enabled") || get_trimmed_str(connection, "apiKey").empty()
        || !is_plain_http_url(base_url)) {
        return false;
    }
    const std::string& kind = get_json_str(model, "kind");
    if (kind != "chat" && kind != "audio") return true;
    return std::ranges::count(service_auth_modes, get_json_str(connection, "authMode"))
        && (kind == "chat" || base_url.starts_with("https://"));
}

bool is_connection_compatible(const Json& connection, const Json& model, const Json& route)
{
    if (get_json_str(model, "kind") != "image") return true;
    const auto url = parse_http_url(get_json_str(connection, "baseUrl"));
    if (!url) return false;
    if (!std::ranges::count(minimax_hosts, url->host)) return true;
    const std::string id = ascii_lower(upstream_model_id(route, model));
    return id.starts_with("minimax-") || id == "image-01";
}
