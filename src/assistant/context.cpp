#include "assistant/context.h"

#include <algorithm>
#include <string>
#include <unordered_set>

#include "assistant/contract.h"
#include "assistant/models.h"
#include "base/text.h"
#include "models/defaults.h"
#include "models/entries.h"
#include "models/services.h"
#include "providers/offers.h"
#include "records/port_values.h"

namespace {

constexpr std::size_t max_image_references = 8;
constexpr std::size_t max_prompt_characters = 800;
constexpr std::size_t max_wanted_prompt_characters
    = 10'000; // a model that sees half a text writes only that half

std::string_view file_port_type(const Json& node)
{
    const std::string& mime_type = get_json_str(get_json_member(node, "data"), "mimeType");
    if (mime_type.starts_with("image/")) return "Image";
    if (mime_type.starts_with("video/")) return "Video";
    return mime_type.starts_with("audio/") ? "Audio" : "Text";
}

Json summarise_node(const Json& node, bool is_wanted)
{
    const std::size_t max_characters = is_wanted ? max_wanted_prompt_characters : max_prompt_characters;
    const Json& asset_ids = get_json_member(node, "assetIds");
    const bool has_asset = get_json_member(node, "assetId").is_string();
    const std::size_t asset_count = asset_ids.is_array() ? asset_ids.size() : has_asset;
    Json summary{
        {"assetCount", asset_count},
        {"hasResult", has_asset || asset_count > 0},
        {"position", {{"x", get_json_member(node, "x")}, {"y", get_json_member(node, "y")}}},
        {"prompt", first_code_points(get_json_str(node, "prompt"), max_characters)},
    };
    for (const char* key : {"collapsed", "id", "kind", "modelId", "status", "title"}) {
        summary[key] = get_json_member(node, key);
    }
    if (const std::string& error = get_json_str(node, "error"); !error.empty()) summary["error"] = error;
    // Those of all other nodes are told once for each kind.
    if (get_json_str(node, "kind") == "file-link") summary["ports"] = list_node_ports(node);
    const Json& width = get_json_member(get_json_member(node, "data"), "sourceWidth");
    const Json& height = get_json_member(get_json_member(node, "data"), "sourceHeight");
    if (width.is_number() && height.is_number() && width > 0 && height > 0) {
        summary["imageSize"] = {{"width", width}, {"height", height}};
    }
    return summary;
}

/// What the user speaks of: the selected nodes, and those whose text takes the place of theirs.
Json list_wanted_ids(const Json& dataflow, const Json& selected)
{
    Json ids = selected;
    for (const Json& link : get_json_array(dataflow, "links")) {
        const Json& to = get_json_member(link, "to");
        const std::string& port = get_json_str(to, "portId");
        if ((port == "prompt" || port == "text")
            && is_json_value_in_list(get_json_member(to, "nodeId"), selected)) {
            ids.push_back(get_json_member(get_json_member(link, "from"), "nodeId"));
        }
    }
    return ids;
}

/// The links between listed nodes.
Json list_links(const Json& dataflow, const Json& nodes)
{
    std::unordered_set<std::string> listed;
    for (const Json& node : nodes) listed.insert(json_value_to_string(node["id"]));
    const auto is_listed = [&](const Json& end) {
        return listed.contains(json_value_to_string(get_json_member(end, "nodeId")));
    };

    Json links = Json::array();
    for (const Json& link : get_json_array(dataflow, "links")) {
        const Json& from = get_json_member(link, "from");
        const Json& to = get_json_member(link, "to");
        if (!is_listed(from) || !is_listed(to)) continue;
        links.push_back({{"id", get_json_member(link, "id")}, {"from", from}, {"to", to}});
    }
    return links;
}

/// All pictures that leave a node.
AssetIds list_node_images(PortValues& port_values, const Json& node, bool active_only)
{
    const bool only_output = active_only && get_json_str(node, "kind") == "image-display";
    AssetIds images;
    for (const Json& port : list_node_ports(node)) {
        const std::string& id = get_json_str(port, "id");
        if (get_json_str(port, "direction") != "output" || !get_json_str(port, "type").starts_with("Image")
            || (only_output && id != "output")) {
            continue;
        }
        const PortValue value = port_values.find_value(get_json_str(node, "id"), id);
        for (const std::string_view image : value.assets) {
            if (std::ranges::find(images, image) == images.end()) images.push_back(image);
        }
    }
    return images;
}

/// Which node each attached picture belongs to. The page attaches them by the same rules, and says which it
/// sent: another may have arrived since.
Json list_image_references(const Json& dataflow, const Json& options)
{
    const bool all = get_json_flag(options, "includeCanvasImages");
    const bool active_only = get_json_flag(options, "activeOnly");
    const Json& selected = get_json_array(options, "selectedNodeIds");
    PortValues port_values(dataflow);
    std::unordered_set<std::string_view> seen;
    Json references = Json::array();
    const Json& sent = get_json_array(options, "imageAssetIds");
    for (const Json& node : get_json_array(dataflow, "nodes")) {
        const Json& id = get_json_member(node, "id");
        if (!all && !is_json_value_in_list(id, selected)) continue;
        const AssetIds images = list_node_images(port_values, node, active_only);
        for (std::size_t index = 0; index < images.size(); ++index) {
            if (!seen.insert(images[index]).second) continue;
            const auto place = std::ranges::find(sent, Json(images[index]));
            if (!sent.empty() && place == sent.end()) continue;
            references.push_back(
                {{"assetIndex", index}, {"nodeId", id}, {"imageIndex", place - sent.begin()}});
        }
    }
    if (references.size() > max_image_references) {
        references.erase(references.begin(), references.end() - std::ptrdiff_t(max_image_references));
    }
    for (std::size_t at = 0; at < references.size() && sent.empty(); ++at) references[at]["imageIndex"] = at;
    return references;
}

}

Json list_node_ports(const Json& node)
{
    const std::string& kind = get_json_str(node, "kind");
    Json ports = get_json_array(
        load_workflow_contract()["ports"], kind.starts_with("ai-image-") ? "ai-image-openai" : kind);
    if (kind == "file-link" && get_json_member(node, "assetId").is_string()) {
        const std::string_view type = file_port_type(node);
        ports.push_back({{"id", "output"}, {"label", "媒体"}, {"direction", "output"}, {"type", type}});
        if (type == "Video") {
            ports.push_back(
                {{"id", "frame"}, {"label", "提取帧"}, {"direction", "output"}, {"type", "Image"}});
        }
        if (type == "Audio") {
            ports.push_back(
                {{"id", "transcript"}, {"label", "转写文本"}, {"direction", "output"}, {"type", "Text"}});
        }
    }
    return ports;
}

Json build_workflow_context(
    const Json& dataflow, const Json& document, const EffectiveSettings& settings, const Json& options)
{
    Json selected = get_json_array(options, "selectedNodeIds");
    for (const Json& id : get_json_array(options, "namedNodeIds")) selected.push_back(id);
    const bool focused
        = get_json_flag(options, "focusOnly") && !get_json_flag(options, "includeCanvasImages");
    const Json wanted = list_wanted_ids(dataflow, selected);
    Json nodes = Json::array();
    for (const Json& node : get_json_array(dataflow, "nodes")) {
        const bool is_wanted = is_json_value_in_list(get_json_member(node, "id"), wanted);
        // The page sends the whole text of selected text cards beside the wish.
        const bool is_sent = get_json_str(node, "kind") == "text-display"
            && is_json_value_in_list(get_json_member(node, "id"), selected);
        if (is_wanted || !focused) nodes.push_back(summarise_node(node, is_wanted && !is_sent));
    }
    sort_listed_first(nodes, selected);
    Json ports = Json::object();
    for (const Json& node : nodes) {
        const std::string& kind = get_json_str(node, "kind");
        if (kind != "file-link") ports[kind] = list_node_ports(node);
    }

    const Json models = list_offered_models(settings);
    const Json& wire_style = get_json_member(dataflow, "wireStyle");
    return {
        {"groups", focused ? Json::array() : get_json_array(dataflow, "groups")},
        {"imageReferences", list_image_references(dataflow, options)},
        {"links", list_links(dataflow, nodes)},
        {"modelDefaults",
            compute_canvas_model_defaults(settings, models, resolve_service_model_defaults(settings))},
        {"models", list_workflow_models(document, models)},
        {"nodes", std::move(nodes)},
        {"notes", focused ? Json::array() : get_json_array(dataflow, "notes")},
        {"ports", std::move(ports)},
        {"selectedNodeIds", std::move(selected)},
        {"wireStyle", wire_style.is_string() ? wire_style : Json("bezier")},
    };
}
