#include "settings/canvas_defaults.h"

#include <algorithm>
#include <string>

#include "models/defaults.h"
#include "models/services.h"
#include "providers/offers.h"
#include "store/app_data.h"

namespace {

struct DefaultModel {
    const char* kind;
    const char* label;
};

constexpr DefaultModel default_models[]
    = {{"chat", "对话"}, {"image", "图片"}, {"speech", "语音"}, {"video", "视频"}, {"mark", "智能标记"}};

constexpr std::size_t longest_model_id = 200;

/// `defaults` with the choices of a request.
Json choose_defaults(Json defaults, const Json& choices, const Json& models, const Json& services)
{
    for (const auto& [kind, label] : default_models) {
        if (!choices.contains(kind)) continue;
        const Json& choice = choices[kind];
        if (choice.is_null() || choice == "") {
            // Without a choice the other kinds keep the model that they start with now.
            if (kind == std::string_view("mark")) defaults.erase(kind);
            continue;
        }
        if (!choice.is_string()) throw bad_request_error("默认模型编号无效");
        const auto& id = choice.get_ref<const std::string&>();
        if (id.size() > longest_model_id) throw bad_request_error("默认模型编号过长");
        if (!std::ranges::count(list_default_candidates(models, services, kind), id)) {
            throw bad_request_error("所选" + std::string(label) + "模型不可用，请重新选择");
        }
        defaults[kind] = id;
    }
    return defaults;
}

/// Stores the defaults of those kinds that the request named.
void save_defaults(const DataLock& lock, Json document, const Json& choices, const Json& defaults)
{
    Json provider_settings = get_json_object(document, "globalProviderSettings");
    Json stored = get_json_object(provider_settings, "canvasModelDefaults");
    for (const auto& [kind, label] : default_models) {
        if (!choices.contains(kind)) continue;
        if (defaults.contains(kind)) {
            stored[kind] = defaults[kind];
        } else if (kind == std::string_view("mark")) {
            stored[kind] = "";
        } else {
            stored.erase(kind);
        }
    }
    provider_settings["canvasModelDefaults"] = std::move(stored);
    document["globalProviderSettings"] = std::move(provider_settings);
    save_app_data(lock, std::move(document));
}

}

http::Response put_dataflow_model_defaults(AppState& state, const http::Request& request)
{
    const Json choices = request.json();
    if (!choices.is_object()) throw bad_request_error("默认模型设置无效");

    const DataLock lock(state);
    const auto settings = load_effective_api_settings(lock);
    const Json models = list_offered_models(*settings);
    const Json services = resolve_service_model_defaults(*settings);
    const Json defaults = choose_defaults(
        compute_canvas_model_defaults(*settings, models, services), choices, models, services);
    save_defaults(lock, *load_app_data(lock), choices, defaults);
    return http::json(200, {{"modelDefaults", defaults}});
}
