#include "library/models.h"

#include <string_view>

#include "base/text.h"
#include "library/texts.h"

namespace {

/// The kind of models that a kind of node works with; empty for nodes that order nothing.
std::string_view model_kind(std::string_view node_kind)
{
    if (node_kind.starts_with("ai-image-") || node_kind == "image-expand") return "image";
    if (node_kind.starts_with("ai-video-")) return "video";
    if (node_kind == "ai-tts") return "audio";
    return node_kind == "ai-chat" || node_kind == "image-prompt-extract" ? "chat" : "";
}

bool can_order(const EffectiveSettings& settings, const Json& model)
{
    const auto resolved = resolve_model_route(settings, get_json_str(model, "id"));
    return resolved && !resolved->routes.empty();
}

/// What a node names, as far as this machine can order from it. The same id may stand for another model here,
/// unless it is a built-in one.
const Json* find_model(const EffectiveSettings& settings, const Json& node)
{
    const std::string_view kind = model_kind(get_json_str(node, "kind"));
    const std::string& id = get_json_str(node, "modelId");
    const std::string& name = get_json_str(node, "providerModelId");
    const Json* namesake = nullptr;
    for (const Json& model : settings.models()) {
        if (get_json_str(model, "kind") != kind) continue;
        const bool has_name
            = !name.empty() && equal_ignoring_ascii_case(get_json_str(model, "upstreamModelId"), name);
        const bool is_same = get_json_str(model, "id") == id
            && (has_name || name.empty() || get_json_flag(model, "builtin"));
        if ((!is_same && (!has_name || namesake)) || !can_order(settings, model)) continue;
        if (is_same) return &model;
        namesake = &model;
    }
    return namesake;
}

}

void name_template_models(const EffectiveSettings& settings, Json& graph)
{
    for (Json& node : graph["nodes"]) {
        node.erase("providerModelId");
        const Json* const model = settings.find_enabled_model(get_json_str(node, "modelId"));
        const std::string name = model ? get_json_str(*model, "upstreamModelId") : "";
        if (can_share_text(name, longest_given_id)) node["providerModelId"] = name;
    }
}

std::set<std::string> find_template_models(const EffectiveSettings& settings, Json& graph)
{
    std::set<std::string> missing;
    for (Json& node : graph["nodes"]) {
        const std::string name = get_trimmed_str(node, "providerModelId", get_json_str(node, "modelId"));
        if (name.empty()) continue;
        const Json* const model = find_model(settings, node);
        node.erase("providerModelId");
        node.erase("modelId");
        if (model)
            node["modelId"] = get_json_str(*model, "id");
        else if (!model_kind(get_json_str(node, "kind")).empty())
            missing.insert(name);
    }
    return missing;
}
