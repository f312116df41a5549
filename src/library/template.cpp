#include "library/template.h"

#include <string_view>

#include "base/resources.h"
#include "base/text.h"
#include "library/failures.h"
#include "library/texts.h"
#include "records/canvas_text.h"
#include "records/canvases.h"

namespace {

constexpr std::size_t max_nodes = 300;
constexpr std::size_t max_links = 1000;
constexpr std::size_t max_notes = 200;
constexpr std::size_t max_groups = 250;
constexpr std::size_t max_assets = 600;

constexpr std::size_t longest_id = 100; // in characters

/// Says which text is refused: a canvas has many, and some lie behind a wire.
void check_text(std::string_view text)
{
    try {
        check_share_text(text, longest_canvas_text);
    } catch (const ApiError& error) {
        const std::string_view whole = trim(text), beginning = first_code_points(whole, 30);
        throw bad_request_error(error.message() + "：“" + std::string(beginning)
            + (beginning.size() < whole.size() ? "…”" : "”"));
    }
}

/// The fields of one part of a canvas, such as "node" or "note", that shared_fields.json calls "shared", and
/// those "given" by services. What it calls "made" is put together below, and the rest "stays". It has all
/// that the page knows, or the page's tests don't compile.
Json copy_fields(const Json& source, const char* part)
{
    static const Json parts = parse_json(resource_text("library/shared_fields.json"));
    Json copy = Json::object();
    for (const auto& [key, way] : parts.at(part).get_ref<const Json::object_t&>()) {
        const Json& value = get_json_member(source, key);
        if (way == "given" && can_share_text(get_json_str(source, key), longest_given_id)) copy[key] = value;
        if (way != "shared" || value.is_null()) continue;
        if (value.is_structured()) throw damaged_resource(); // only numbers, booleans and texts are copied
        if (value.is_string() && !trim(value.get_ref<const std::string&>()).empty())
            check_text(value.get_ref<const std::string&>());
        copy[key] = value;
    }
    return copy;
}

Json check_id_list(const Json& ids)
{
    if (!ids.is_array()) throw damaged_resource();
    for (const Json& id : ids) {
        if (!id.is_string()) throw damaged_resource();
        check_share_text(id.get_ref<const std::string&>(), longest_id);
    }
    return ids;
}

template <class Convert>
Json convert_all(const Json& elements, const Convert& convert)
{
    Json converted = Json::array();
    for (const Json& element : elements) converted.push_back(convert(element));
    return converted;
}

auto copy_fields_of(const char* part)
{
    return [part](const Json& source) { return copy_fields(source, part); };
}

Json sanitize_template_node(const Json& source)
{
    Json node = copy_fields(source, "node");
    node["collapsed"] = get_json_flag(source, "collapsed");
    for (const char* key : {"assetIds", "expandedAssetIds", "referenceAssetIds"}) {
        if (source.is_object() && source.contains(key)) node[key] = check_id_list(source[key]);
    }
    const Json& versions = get_json_member(source, "imageVersions");
    if (versions.is_array()) node["imageVersions"] = convert_all(versions, check_id_list);
    const Json& selections = get_json_member(source, "selections");
    if (selections.is_array()) node["selections"] = convert_all(selections, copy_fields_of("selection"));
    const Json& layers = get_json_member(source, "imageLayerStack");
    if (layers.is_object()) {
        Json& stack = node["imageLayerStack"] = copy_fields(layers, "layerStack");
        stack["items"] = convert_all(get_json_array(layers, "items"), copy_fields_of("layer"));
    }
    const Json& cut = get_json_member(source, "audioEdit");
    if (cut.is_object()) {
        Json& edit = node["audioEdit"] = copy_fields(cut, "audioEdit");
        edit["segments"] = convert_all(get_json_array(cut, "segments"), copy_fields_of("audioSegment"));
    }
    node["data"] = copy_fields(get_json_member(source, "data"), "data");
    const bool has_asset
        = get_json_member(node, "assetId").is_string() || !get_json_array(node, "assetIds").empty();
    node["status"] = has_asset ? "ready" : "idle";
    return node;
}

Json sanitize_template_link(const Json& source)
{
    Json link = copy_fields(source, "link");
    for (const char* end : {"from", "to"}) {
        link[end] = copy_fields(get_json_member(source, end), "linkEnd");
    }
    return link;
}

Json sanitize_template_group(const Json& source)
{
    Json group = copy_fields(source, "group");
    group["memberIds"] = check_id_list(get_json_member(source, "memberIds"));
    return group;
}

/// The same fields as collect_referenced_asset_ids.
bool names_assets(std::string_view key)
{
    return key == "imageVersions" || key == "assetIds" || key == "assetId" || key.ends_with("AssetId")
        || key.ends_with("AssetIds");
}

/// The regions that edited pictures were made from, which a node keeps as text. Those of pictures that it no
/// longer shows stay behind.
void rewrite_regions(Json& text, const std::map<std::string, std::string>& names)
{
    const std::string regions = get_trimmed_str(text);
    if (regions.empty()) return;
    Json stored;
    try {
        stored = parse_json(regions);
    } catch (const InternalError&) {
        throw damaged_resource();
    }
    Json shared = Json::array();
    for (Json& region : stored) {
        const auto edited = names.find(get_json_str(region, "assetId"));
        const auto source = names.find(get_json_str(region, "sourceAssetId"));
        if (edited == names.end() || source == names.end()) continue;
        region["assetId"] = edited->second;
        region["sourceAssetId"] = source->second;
        shared.push_back(std::move(region));
    }
    text = json_value_to_string(shared);
}

void rewrite(Json& value, bool is_reference, const std::map<std::string, std::string>& names)
{
    if (value.is_object()) {
        for (auto& [key, member] : value.get_ref<Json::object_t&>()) {
            if (key == "localEditResults")
                rewrite_regions(member, names);
            else
                rewrite(member, names_assets(key), names);
        }
    } else if (value.is_array()) {
        for (Json& element : value) rewrite(element, is_reference, names);
    } else if (is_reference) {
        const auto name = value.is_string() ? names.find(value.get_ref<const std::string&>()) : names.end();
        if (name == names.end()) throw damaged_resource();
        value = name->second;
    }
}

}

Json sanitize_template_graph(const Json& graph)
{
    const Json& nodes = get_json_array(graph, "nodes");
    const Json& links = get_json_array(graph, "links");
    const Json& notes = get_json_array(graph, "notes");
    const Json& groups = get_json_array(graph, "groups");
    if (nodes.size() > max_nodes || links.size() > max_links || notes.size() > max_notes
        || groups.size() > max_groups) {
        throw damaged_resource();
    }
    Json clean;
    clean["nodes"] = convert_all(nodes, sanitize_template_node);
    clean["notes"] = convert_all(notes, copy_fields_of("note"));
    if (nodes.empty() && notes.empty()) throw bad_request_error("请选择要共享的节点");
    clean["links"] = convert_all(links, sanitize_template_link);
    clean["groups"] = convert_all(groups, sanitize_template_group);
    const std::string& wires = get_json_str(graph, "wireStyle");
    if (wires == "rounded" || wires == "bezier") clean["wireStyle"] = wires;
    return clean;
}

std::set<std::string> collect_template_asset_refs(const Json& graph)
{
    std::set<std::string> names;
    collect_referenced_asset_ids(graph, names);
    if (names.size() > max_assets) throw bad_request_error("模板素材过多，请分批分享");
    return names;
}

void rewrite_template_asset_refs(Json& graph, const std::map<std::string, std::string>& names)
{
    rewrite(graph, false, names);
}
