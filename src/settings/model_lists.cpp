#include "settings/model_lists.h"

#include <algorithm>

#include "models/defaults.h"
#include "models/entries.h"
#include "models/migrate.h"
#include "models/series.h"
#include "models/services.h"

namespace {

bool has_series(const Json& models, const Json& series)
{
    return std::ranges::any_of(
        models, [&](const Json& model) { return get_json_member(model, "series") == series; });
}

/// The series of image and video models. `stored` are all models, `offered` those that can be used now.
Json build_dataflow_series_rows(const Json& stored, const Json& offered)
{
    Json rows = Json::array();
    for (const Json& series : build_model_series_table()) {
        const std::string& kind = get_json_str(series, "kind");
        const bool hide_when_empty = get_json_flag(series, "hideWhenEmpty");
        if (kind != "image" && kind != "video") continue;
        if (hide_when_empty && !has_series(stored, series["id"])) continue;
        rows.push_back({
            {"id", series["id"]},
            {"kind", kind},
            {"label", series["label"]},
            {"hideWhenEmpty", hide_when_empty},
            {"canvasFeatured", get_json_flag(series, "canvasFeatured")},
            {"taskTags", get_json_member(series, "taskTags")},
            {"available", has_series(offered, series["id"])},
        });
    }
    return rows;
}

/// Image models that the user has not taken off the canvas.
bool is_canvas_image_model(const Json& model)
{
    return get_json_str(model, "kind") == "image" && get_json_flag(model, "enabled")
        && get_json_member(get_json_member(model, "extra"), "canvasEnabled") != false;
}

/// An operation on canvas pictures that needs a model with a protocol of its own.
struct Operation {
    std::string_view protocol;
    const char* flag;
    const char* price;
};

constexpr Operation operations[] = {
    {"fal-ai-segmentation", "subjectSelection", "sam2"},
    {"fal-ai-detection", "subjectList", "subjects"},
    {"dashscope-image-inpaint", "inpaint", "wanx"},
    {"dashscope-image-outpaint", "outpaint", "outpaint"},
};

/// What the operation of a model costs in yuan: its price at its first resolution, 0 without one.
double operation_price(const Json& model)
{
    const Json& resolutions = get_json_array(model, "resolutions");
    const std::string resolution
        = !resolutions.empty() && resolutions[0].is_string() ? resolutions[0].get<std::string>() : "1K";
    const Json& prices = get_json_member(get_json_member(model, "extra"), "imagePricesYuan");
    const Json& price = get_json_member(prices, resolution);
    return price.is_number() ? price.get<double>() : 0;
}

/// Leaves the resolutions that a route over an enabled connection allows.
void narrow_to_routes(const EffectiveSettings& settings, const Json& routes, Json& resolutions)
{
    std::erase_if(resolutions.get_ref<Json::array_t&>(), [&](const Json& resolution) {
        return std::ranges::none_of(routes, [&](const Json& route) {
            const Json* const connection = settings.find_connection(get_json_str(route, "connectionId"));
            if (!connection || get_json_member(*connection, "enabled") == false) return false;
            const Json& allowed = get_json_member(route, "resolutions");
            return allowed.empty() || is_json_value_in_list(resolution, allowed);
        });
    });
}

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

http::Response get_model_options(AppState& state, const http::Request&)
{
    return http::json(200, {{"models", list_effective_models(*load_effective_api_settings(state))}});
}

http::Response get_dataflow_models(AppState& state, const http::Request&)
{
    const auto settings = load_effective_api_settings(state);
    Json models = list_effective_models(*settings);
    Json services = resolve_service_model_defaults(*settings);
    Json defaults = compute_canvas_model_defaults(*settings, models, services);
    Json series = build_dataflow_series_rows(settings->models(), models);
    return http::json(200,
        {
            {"models", std::move(models)},
            {"series", std::move(series)},
            {"assistantModels", std::move(services)},
            {"modelDefaults", std::move(defaults)},
            {"speechConfigured", resolve_service_connection(*settings, "speech").has_value()},
            {"transcriptionConfigured", resolve_service_connection(*settings, "transcription").has_value()},
        });
}

http::Response put_dataflow_model_defaults(AppState& state, const http::Request& request)
{
    const Json choices = request.json();
    if (!choices.is_object()) throw bad_request_error("默认模型设置无效");

    const DataLock lock(state);
    const SharedJson document = load_and_migrate_model_settings(lock);
    const auto settings = compute_effective_api_settings(state, document);
    const Json models = list_effective_models(*settings);
    const Json services = resolve_service_model_defaults(*settings);
    const Json defaults = choose_defaults(
        compute_canvas_model_defaults(*settings, models, services), choices, models, services);
    save_defaults(lock, *document, choices, defaults);
    return http::json(200, {{"modelDefaults", defaults}});
}

http::Response get_canvas_models(AppState& state, const http::Request&)
{
    const auto settings = load_effective_api_settings(state);
    const Json& routes = get_json_member(settings->settings(), "routes");
    Json entries = Json::array();
    for (const Json& model : settings->models()) {
        if (!is_canvas_image_model(model)) continue;
        Json entry = build_catalog_entry(build_public_model_view(model));
        const Json& model_routes = get_json_array(routes, get_json_str(model, "id"));
        if (!model_routes.empty()) narrow_to_routes(*settings, model_routes, entry["resolutions"]);
        if (!entry["resolutions"].empty()) entries.push_back(std::move(entry));
    }
    return http::json(200, {{"models", std::move(entries)}});
}

http::Response get_canvas_capabilities(AppState& state, const http::Request&)
{
    Json answer = {{"prices", Json::object()}};
    for (const Operation& operation : operations) {
        answer[operation.flag] = false;
        answer["prices"][operation.price] = nullptr;
    }
    const auto settings = load_effective_api_settings(state);
    for (const Json& model : settings->models()) {
        if (!is_canvas_image_model(model)) continue;
        const auto resolved = resolve_model_route(*settings, get_json_str(model, "id"));
        if (!resolved) continue;
        for (const ResolvedModelRoute& route : resolved->routes) {
            const auto operation = std::ranges::find(operations, route.protocol, &Operation::protocol);
            if (operation == std::end(operations)) continue;
            answer[operation->flag] = true;
            answer["prices"][operation->price] = operation_price(model);
        }
    }
    return http::json(200, answer);
}
