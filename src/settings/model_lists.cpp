#include "settings/model_lists.h"

#include <algorithm>

#include "models/defaults.h"
#include "models/entries.h"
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
