#include "assistant/models.h"

#include <string>
#include <vector>

#include "assistant/contract.h"
#include "models/names.h"
#include "providers/protocols.h"

namespace {

std::vector<std::string> list_series(const Json& model, bool is_video)
{
    const std::string& series = get_json_str(model, "series");
    if (is_video) {
        if (series.empty()) return detect_workflow_video_series(model);
        return {series == "seedance-2.5" ? "dreamina" : "minimax"};
    }
    if (series.empty()) return {std::string(detect_workflow_image_series(model))};
    return {series == "other" || series == "wan" ? "openai" : series};
}

bool is_offered(const Json& model, const char* media)
{
    // It needs margins, which only the canvas's own expansion gives.
    if (find_provider_protocol(get_json_str(model, "providerProtocol")).adds_margins) return false;
    if (model.contains("refusal")) return false;
    const Json& capabilities = get_json_array(model, "capabilities");
    return get_json_member(model, "enabled") != false && get_json_member(model, "canvasFeatured") != false
        && (capabilities.empty() || is_json_value_in_list(media, capabilities));
}

Json default_resolution(const Json& model)
{
    const Json& chosen = get_json_member(model, "defaultResolution");
    if (chosen.is_string()) return chosen;
    const Json& resolutions = get_json_array(model, "resolutions");
    return !resolutions.empty() && resolutions[0].is_string() ? resolutions[0] : Json("1K");
}

}

Json list_workflow_models(const Json& document, const Json& effective_models)
{
    const Json& kinds = load_workflow_contract()["kinds"];
    const Json& models = get_json_member(document, "apiSettingsV2").is_object()
        ? effective_models
        : get_json_array(document, "modelConfigs");
    Json entries = Json::array();
    for (const Json& model : models) {
        const bool is_video = get_json_str(model, "mediaKind") == "video";
        const char* const media = is_video ? "video" : "image";
        if (!is_offered(model, media)) continue;
        for (const std::string& series : list_series(model, is_video)) {
            const std::string kind = std::string("ai-") + media + "-" + series;
            if (!is_json_value_in_list(kind, kinds)) continue;
            Json& entry
                = entries.emplace_back(Json{{"defaultResolution", default_resolution(model)}, {"kind", kind},
                    {"label", get_json_member(model, "label")}, {"modelId", get_json_member(model, "id")},
                    {"resolutions", get_json_member(model, "resolutions")}});
            const Json& pictures = get_json_member(model, "pictures");
            if (get_json_member(pictures, "least") > 0) entry["needsPicture"] = true;
            if (get_json_member(pictures, "most") == 0) entry["takesNoPicture"] = true;
        }
    }
    return entries;
}
