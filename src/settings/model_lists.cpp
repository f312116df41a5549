#include "settings/model_lists.h"

#include <algorithm>

#include "models/defaults.h"
#include "models/entries.h"
#include "models/series.h"
#include "models/services.h"
#include "providers/offers.h"
#include "providers/protocols.h"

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
    const char* flag; // the canvas tool of its protocols
    const char* price;
};

constexpr Operation operations[] = {
    {"subjectSelection", "sam2"},
    {"subjectList", "subjects"},
    {"inpaint", "wanx"},
    {"outpaint", "outpaint"},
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

}

http::Response get_model_options(AppState& state, const http::Request&)
{
    return http::json(200, {{"models", list_offered_models(*load_effective_api_settings(state))}});
}

http::Response get_dataflow_models(AppState& state, const http::Request&)
{
    const auto settings = load_effective_api_settings(state);
    Json models = list_offered_models(*settings);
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
        fit_offer(entry, *settings);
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
            const std::string_view tool = find_provider_protocol(route.protocol).canvas_tool;
            const auto operation = std::ranges::find(operations, tool, &Operation::flag);
            if (operation == std::end(operations)) continue;
            answer[operation->flag] = true;
            answer["prices"][operation->price] = operation_price(model);
        }
    }
    return http::json(200, answer);
}
