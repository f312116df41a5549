#include "assistant/context.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "assistant/contract.h"
#include "assistant/models.h"
#include "assistant/plan_shape.h"
#include "base/text.h"
#include "models/defaults.h"
#include "models/entries.h"
#include "models/services.h"
#include "providers/offers.h"
#include "records/canvas_text.h"
#include "records/port_values.h"

namespace {

/// Of a text that nobody speaks of the model reads only the beginning.
constexpr std::size_t most_read_characters = 800;
constexpr std::size_t most_error_characters = 200;

std::string_view file_port_type(const Json& node)
{
    const std::string& mime_type = get_json_str(get_json_member(node, "data"), "mimeType");
    if (mime_type.starts_with("image/")) return "Image";
    if (mime_type.starts_with("video/")) return "Video";
    return mime_type.starts_with("audio/") ? "Audio" : "Text";
}

/// Whole numbers, as the places on a canvas have a dozen digits.
Json round_place(const Json& node)
{
    const auto round = [&](const char* key) {
        const Json& value = get_json_member(node, key);
        return value.is_number_float() ? Json(std::llround(value.get<double>())) : value;
    };
    return {{"x", round("x")}, {"y", round("y")}};
}

/// What stands in no line of it is as it mostly is: a full canvas has 300 nodes.
Json summarise_node(const Json& node, bool is_whole)
{
    Json summary{{"position", round_place(node)}};
    const std::size_t own_asset = get_json_member(node, "assetId").is_string();
    const std::size_t asset_count = std::max(get_json_array(node, "assetIds").size(), own_asset);
    if (asset_count > 0) summary["assetCount"] = asset_count;
    const std::string& prompt = get_json_str(node, "prompt");
    const std::string_view read = is_whole ? prompt : first_code_points(prompt, most_read_characters);
    if (!read.empty()) summary["prompt"] = read;
    if (read.size() < prompt.size()) {
        summary["omittedCharacters"] = count_code_points(std::string_view(prompt).substr(read.size()));
    }
    for (const char* key : {"id", "kind", "modelId", "title"}) {
        const Json& value = get_json_member(node, key);
        if (!value.is_null()) summary[key] = value;
    }
    const std::string& status = get_json_str(node, "status");
    if (!status.empty() && status != "idle" && status != "ready") summary["status"] = status;
    if (get_json_flag(node, "collapsed")) summary["collapsed"] = true;
    if (const std::string& error = get_json_str(node, "error"); !error.empty()) {
        summary["error"] = first_code_points(error, most_error_characters);
    }
    // Those of all other nodes are told once for each kind.
    if (get_json_str(node, "kind") == "file-link") summary["ports"] = list_node_ports(node);
    const Json& width = get_json_member(get_json_member(node, "data"), "sourceWidth");
    const Json& height = get_json_member(get_json_member(node, "data"), "sourceHeight");
    if (width.is_number() && height.is_number() && width > 0 && height > 0) {
        summary["imageSize"] = {{"width", width}, {"height", height}};
    }
    return summary;
}

/// These nodes and all that feed them, through others, too; those of `ports` alone when any are named.
Json with_sources(const Json& dataflow, Json ids, std::initializer_list<std::string_view> ports = {})
{
    for (std::size_t at = 0; at < ids.size(); ++at) {
        for (const Json& link : get_json_array(dataflow, "links")) {
            const Json &from = get_json_member(link, "from"), &to = get_json_member(link, "to");
            if (!json_equal(get_json_member(to, "nodeId"), ids[at])) continue;
            if (ports.size() > 0 && std::ranges::count(ports, get_json_str(to, "portId")) == 0) continue;
            const Json& source = get_json_member(from, "nodeId");
            if (!is_json_value_in_list(source, ids)) ids.push_back(source);
        }
    }
    return ids;
}

/// What a card says that has no words of its own.
std::string read_answer(PortValues& port_values, const Json& node)
{
    const std::string& kind = get_json_str(node, "kind");
    const bool is_sound = kind == "audio-display";
    if (!is_sound && kind != "ai-chat" && kind != "file-link") return "";
    return port_values.find_value(get_json_str(node, "id"), is_sound ? "transcript" : "output").text;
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

/// All pictures that leave a node, the one that it shows first.
AssetIds list_node_images(PortValues& port_values, const Json& node)
{
    AssetIds images;
    for (const Json& port : list_node_ports(node)) {
        if (get_json_str(port, "direction") != "output" || !get_json_str(port, "type").starts_with("Image")) {
            continue;
        }
        const PortValue value = port_values.find_value(get_json_str(node, "id"), get_json_str(port, "id"));
        for (const std::string_view image : value.assets) {
            if (std::ranges::find(images, image) == images.end()) images.push_back(image);
        }
    }
    return images;
}

/// To which node each attached picture belongs, and why it is there. The page chooses the pictures. One that
/// several nodes have belongs to the one that the user means, else to the card on which he sees it.
Json list_image_references(
    const Json& dataflow, const Json& images, const Json& selected, const Json& results)
{
    Json references = Json::array();
    if (images.empty()) return references;
    PortValues port_values(dataflow);
    std::unordered_map<std::string_view, Json> places;
    const auto add_places = [&](const Json& node) {
        const AssetIds own = list_node_images(port_values, node);
        const AssetIds stack = port_values.find_value(get_json_str(node, "id"), "outputs").assets;
        for (std::size_t at = 0; at < own.size(); ++at) {
            Json place{{"assetIndex", at}, {"nodeId", get_json_member(node, "id")}};
            const auto found = std::ranges::find(stack, own[at]); // a frame of a film lies in none
            if (stack.size() > 1 && found != stack.end()) place["number"] = found - stack.begin() + 1;
            places.try_emplace(own[at], std::move(place));
        }
    };
    const auto add_all = [&](const auto& is_meant) {
        for (const Json& node : get_json_array(dataflow, "nodes")) {
            if (is_meant(node)) add_places(node);
        }
    };
    for (const Json* meant : {&selected, &results}) {
        add_all([&](const Json& node) { return is_json_value_in_list(get_json_member(node, "id"), *meant); });
    }
    add_all([](const Json& node) { return !get_json_str(node, "kind").starts_with("ai-"); });
    add_all([](const Json&) { return true; });

    for (std::size_t at = 0; at < images.size(); ++at) {
        const auto place
            = images[at].is_string() ? places.find(images[at].get_ref<const std::string&>()) : places.end();
        if (place == places.end()) continue;
        Json& reference = references.emplace_back(place->second);
        reference["imageIndex"] = at;
        const Json& id = reference["nodeId"];
        if (is_json_value_in_list(id, selected)) {
            reference["source"] = "选中";
        } else if (is_json_value_in_list(id, results)) {
            const Json origins = with_sources(dataflow, Json::array({id}));
            const bool is_made_from_selected = std::ranges::any_of(
                selected, [&](const Json& origin) { return is_json_value_in_list(origin, origins); });
            reference["source"] = is_made_from_selected ? "刚由它生成" : "刚生成";
        }
    }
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
    const Json& selected = get_json_array(options, "selectedNodeIds");
    const Json& results = get_json_array(options, "resultNodeIds");
    const bool focused
        = get_json_flag(options, "focusOnly") && !get_json_flag(options, "includeCanvasImages");
    const Json meant = with_sources(dataflow, selected, {"prompt", "text"});
    Json wanted = meant;
    for (const Json& id : get_json_array(options, "textNodeIds")) wanted.push_back(id);

    PortValues port_values(dataflow);
    std::unordered_map<std::string, Json> whole;
    std::size_t room = longest_canvas_text;
    for (const Json& id : wanted) {
        const Json* const node
            = id.is_string() ? port_values.find_node(id.get_ref<const std::string&>()) : nullptr;
        if (!node || whole.contains(id)) continue;
        const std::string answer = read_answer(port_values, *node);
        const std::size_t length
            = count_code_points(get_json_str(*node, "prompt")) + count_code_points(answer);
        if (length > room) continue;
        room -= length;
        Json& summary = whole[id] = summarise_node(*node, true);
        if (!answer.empty()) summary["text"] = answer;
    }

    Json nodes = Json::array();
    for (const Json& node : get_json_array(dataflow, "nodes")) {
        const Json& id = get_json_member(node, "id");
        if (focused && !is_json_value_in_list(id, meant)) continue;
        const auto summary = whole.find(get_json_str(node, "id"));
        nodes.push_back(summary == whole.end() ? summarise_node(node, false) : summary->second);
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
        {"imageReferences",
            list_image_references(dataflow, get_json_array(options, "imageAssetIds"), selected, results)},
        {"links", list_links(dataflow, nodes)},
        {"modelDefaults",
            compute_canvas_model_defaults(settings, models, resolve_service_model_defaults(settings))},
        {"models", list_workflow_models(document, models)},
        {"nodes", std::move(nodes)},
        {"notes", focused ? Json::array() : get_json_array(dataflow, "notes")},
        {"ports", std::move(ports)},
        {"resultNodeIds", results},
        {"selectedNodeIds", selected},
        {"selectedSince", get_json_flag(options, "selectedSince")},
        {"wireStyle", wire_style.is_string() ? wire_style : Json("bezier")},
    };
}

Json keep_whole_texts(Json plan, const Json& context, const Json& dataflow)
{
    std::vector<const Json*> cut;
    for (const Json& read : get_json_array(context, "nodes")) {
        if (read.contains("omittedCharacters")) cut.push_back(&read);
    }
    for (Json& entry : plan["nodes"]) {
        const std::string words(trim(get_json_str(entry, "prompt")));
        if (words.empty()) continue;
        const auto find = [&](const auto& is_meant) {
            const auto read = std::ranges::find_if(cut, is_meant);
            return read == cut.end()
                ? nullptr
                : find_by_id(get_json_array(dataflow, "nodes"), get_json_str(**read, "id"));
        };
        const auto is_repeated
            = [&](const Json* read) { return trim(get_json_str(*read, "prompt")) == words; };
        const auto is_changed = [&](const Json* read) { return (*read)["id"] == entry["id"]; };
        if (const Json* const text = find(is_repeated)) {
            entry["prompt"] = (*text)["prompt"];
        } else if (const Json* const text = find(is_changed)) {
            Json answer{{"reply",
                "「" + get_trimmed_str(*text, "title", "文本")
                    + "」较长，这次只读到开头，所以没有改动。请先选中这张卡片，再发送要求。"}};
            fit_plan_shape(answer);
            return answer;
        }
    }
    return plan;
}
