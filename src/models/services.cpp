#include "models/services.h"

#include <algorithm>
#include <unordered_map>

#include "base/text.h"

namespace {

struct Service {
    std::string_view kind, path;
};

constexpr Service services[] = {
    {"chat", "/v1/responses"},
    {"mark", "/v1/responses"},
    {"transcription", "/v1/audio/transcriptions"},
    {"speech", "/v1/t2a_v2"},
};

bool model_serves_service_kind(const Json& model, std::string_view kind)
{
    if (!get_json_flag(model, "enabled")) return false;
    const std::string& model_kind = get_json_str(model, "kind");
    const std::string service = get_trimmed_str(get_json_member(model, "extra"), "serviceKind");
    if (kind == "chat" || kind == "mark") {
        return model_kind == "chat" && (service.empty() || service == "chat")
            && (kind == "mark" || get_json_str(model, "series") != "mark");
    }
    return model_kind == "audio" && (service.empty() ? "speech" : service) == kind;
}

bool is_default(const Json& model)
{
    return get_json_flag(get_json_member(model, "extra"), "defaultServiceModel");
}

/// The enabled models of one service kind, to be found by their ids and by those of older settings.
class ServiceModels {
public:
    ServiceModels(const EffectiveSettings& settings, std::string_view kind)
    {
        for (const Json& model : settings.models()) {
            if (!model_serves_service_kind(model, kind)) continue;
            models_.push_back(&model);
            by_id_.try_emplace(get_json_str(model, "id"), &model);
            by_id_.try_emplace(get_json_str(get_json_member(model, "extra"), "originalModelId"), &model);
        }
        by_id_.erase("");
    }

    const std::vector<const Json*>& all() const { return models_; }

    /// Null when there is none. Nothing requested means the default model.
    const Json* choose(std::optional<std::string_view> requested_id) const
    {
        if (requested_id) {
            const auto found = by_id_.find(*requested_id);
            return found == by_id_.end() ? nullptr : found->second;
        }
        for (const Json* model : models_) {
            if (is_default(*model)) return model;
        }
        return models_.empty() ? nullptr : models_.front();
    }

private:
    std::vector<const Json*> models_;
    std::unordered_map<std::string_view, const Json*> by_id_;
};

std::optional<Json> connect_service(
    const EffectiveSettings& settings, std::string_view kind, const Json* model)
{
    const auto service = std::ranges::find(services, kind, &Service::kind);
    const auto resolved = model ? resolve_model_route(settings, get_json_str(*model, "id")) : std::nullopt;
    if (service == std::end(services) || !resolved || resolved->routes.empty()) return std::nullopt;

    const ResolvedModelRoute& route = resolved->routes.front();
    std::string_view base = trim_end(route.base_url, '/');
    while (base.ends_with("/v1")) base.remove_suffix(3);
    Json connection = {
        {"modelId", route.upstream_model_id},
        {"apiId", route.connection_id},
        {"type", nullptr},
        {"baseUrl", route.base_url},
        {"endpoint", std::string(base).append(service->path)},
        {"apiKey", route.api_key},
    };
    connection.update(route.auth);
    return connection;
}

/// Whether a model of the kind would serve if the address of its connection began with https.
bool lacks_only_https(const EffectiveSettings& settings, std::string_view kind)
{
    const Json& routes = get_json_member(settings.settings(), "routes");
    return std::ranges::any_of(ServiceModels(settings, kind).all(), [&](const Json* model) {
        return std::ranges::any_of(
            get_json_array(routes, get_json_str(*model, "id")), [&](const Json& route) {
                const Json* const known = settings.find_connection(get_json_str(route, "connectionId"));
                const std::string address = known ? get_json_str(*known, "baseUrl") : "";
                if (!address.starts_with("http://")) return false;
                Json connection = *known;
                connection["baseUrl"] = "https" + address.substr(4);
                return is_connection_usable(connection, *model);
            });
    });
}

Json build_service_model_choice(const EffectiveSettings& settings, std::string_view kind)
{
    Json choice = {{"modelIds", Json::array()}, {"models", Json::array()}};
    const Json* chosen = nullptr;
    for (const Json* model : list_usable_service_models(settings, kind)) {
        const std::string& id = get_json_str(*model, "id");
        choice["modelIds"].push_back(id);
        choice["models"].push_back({{"id", id}, {"label", get_json_member(*model, "label")}});
        if (!chosen || (is_default(*model) && !is_default(*chosen))) chosen = model;
    }
    if (chosen)
        choice["defaultModelId"] = get_json_str(*chosen, "id");
    else if (lacks_only_https(settings, kind))
        choice["refusal"] = "语音须用 https:// 地址";
    return choice;
}

}

std::optional<Json> resolve_service_connection(
    const EffectiveSettings& settings, std::string_view kind, std::optional<std::string_view> requested_id)
{
    auto connection = connect_service(settings, kind, ServiceModels(settings, kind).choose(requested_id));
    if (connection || requested_id) return connection;
    const auto usable = list_usable_service_models(settings, kind);
    return usable.empty() ? std::nullopt : connect_service(settings, kind, usable.front());
}

std::vector<const Json*> list_usable_service_models(const EffectiveSettings& settings, std::string_view kind)
{
    const ServiceModels models(settings, kind);
    std::vector<const Json*> usable;
    for (const Json* model : models.all()) {
        if (kind == "mark" && get_json_str(*model, "series") != "mark") continue;
        if (connect_service(settings, kind, models.choose(get_json_str(*model, "id"))))
            usable.push_back(model);
    }
    return usable;
}

std::optional<std::string> resolve_mark_model_id(const EffectiveSettings& settings)
{
    const Json& configured = get_json_member(settings.canvas_defaults(), "mark");
    if (configured == "") return std::nullopt;

    const auto usable = list_usable_service_models(settings, "mark");
    if (usable.size() == 1) return get_json_str(*usable.front(), "id");
    const bool known = std::ranges::any_of(
        usable, [&](const Json* model) { return get_json_member(*model, "id") == configured; });
    if (!configured.is_string() || (!usable.empty() && !known)) return std::nullopt;
    return configured.get<std::string>();
}

Json resolve_service_model_defaults(const EffectiveSettings& settings)
{
    Json chat = build_service_model_choice(settings, "chat");
    Json mark = build_service_model_choice(settings, "mark");
    if (mark["modelIds"].empty()) mark = chat;
    return {{"chat", std::move(chat)}, {"mark", std::move(mark)},
        {"speech", build_service_model_choice(settings, "speech")}};
}
