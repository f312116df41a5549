#include "models/defaults.h"

#include <algorithm>

#include "models/services.h"

std::vector<std::string> list_default_candidates(
    const Json& models, const Json& services, std::string_view kind)
{
    std::vector<std::string> ids;
    if (kind != "image" && kind != "video") {
        for (const Json& id : get_json_array(get_json_member(services, kind), "modelIds")) {
            if (id.is_string()) ids.push_back(id);
        }
        return ids;
    }
    const auto is_of_kind = [&](const Json& model) { return get_json_str(model, "mediaKind") == kind; };
    const bool featured = std::ranges::any_of(models,
        [&](const Json& model) { return is_of_kind(model) && get_json_flag(model, "canvasFeatured"); });
    for (const bool wants_featured : {true, false}) {
        for (const Json& model : models) {
            if (!is_of_kind(model) || get_json_flag(model, "canvasFeatured") != wants_featured) continue;
            if (featured && get_json_member(model, "canvasFeatured") == false) continue;
            if (model.contains("refusal")) continue; // no order of a card is taken (providers/offers.h)
            ids.push_back(get_json_str(model, "id"));
        }
    }
    return ids;
}

Json compute_canvas_model_defaults(
    const EffectiveSettings& settings, const Json& models, const Json& services)
{
    Json defaults = Json::object();
    for (const char* kind : {"chat", "image", "speech", "video"}) {
        const auto candidates = list_default_candidates(models, services, kind);
        if (candidates.empty()) continue;
        defaults[kind] = candidates.front();
        for (const Json* choice : {&get_json_member(settings.canvas_defaults(), kind),
                 &get_json_member(get_json_member(services, kind), "defaultModelId")}) {
            if (choice->is_string()
                && std::ranges::count(candidates, choice->get_ref<const std::string&>())) {
                defaults[kind] = *choice;
                break;
            }
        }
    }
    if (const auto mark = resolve_mark_model_id(settings)) defaults["mark"] = *mark;
    return defaults;
}
