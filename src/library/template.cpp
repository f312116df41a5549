#include "library/template.h"

#include <string_view>
#include <vector>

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

using Keys = std::vector<std::string_view>;

const Keys node_keys = split_words("id kind x y width height collapsed title prompt transcript assetId "
                                   "thumbnailAssetId activeIndex frameAssetId cropAssetId outputRevision "
                                   "sourceNodeId sourceRevision publishedSelectionId");
const Keys given_node_ids = split_words("modelId providerModelId");
const Keys selection_keys = split_words("id name assetId sourceAssetId width height");
const Keys layer_stack_keys = split_words("sourceAssetId width height");
const Keys layer_keys = split_words("id assetId name visible order isBackground");
const Keys audio_edit_keys = split_words("version sourceDuration");
const Keys audio_segment_keys
    = split_words("sourceAssetId inPoint outPoint gain fadeIn fadeOut fadeInStart fadeOutEnd");
const Keys note_keys = split_words("id x y width text fontFamily fontSize");
const Keys link_keys = split_words("id pinnedImageAssetId");
const Keys link_end_keys = split_words("nodeId portId");
const Keys group_keys = split_words("id title");

/// The keys of `data` that node_data.json calls "shared", "given" by services, or "stays". It has all that
/// the page knows, or the page's tests don't compile.
Keys find_data_keys(std::string_view way)
{
    static const Json ways = parse_json(resource_text("library/node_data.json"));
    Keys keys;
    for (const auto& [key, value] : ways.get_ref<const Json::object_t&>()) {
        if (value == way) keys.push_back(key);
    }
    return keys;
}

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

/// Numbers, booleans and checked texts. A list or an object is no value of these fields.
Json copy_allowed_fields(const Json& source, const Keys& keys)
{
    Json copy = Json::object();
    for (const std::string_view key : keys) {
        const Json& value = get_json_member(source, key);
        if (value.is_null()) continue;
        if (value.is_structured()) throw damaged_resource();
        if (value.is_string()) {
            const auto& text = value.get_ref<const std::string&>();
            if (!trim(text).empty()) check_text(text);
        }
        copy.emplace(key, value);
    }
    return copy;
}

void copy_given_ids(Json& copy, const Json& source, const Keys& keys)
{
    for (const std::string_view key : keys) {
        const std::string& id = get_json_str(source, key);
        if (can_share_text(id, longest_given_id)) copy.emplace(key, id);
    }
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

auto copy_fields(const Keys& keys)
{
    return [&keys](const Json& source) { return copy_allowed_fields(source, keys); };
}

Json sanitize_template_node(const Json& source)
{
    Json node = copy_allowed_fields(source, node_keys);
    copy_given_ids(node, source, given_node_ids);
    node["collapsed"] = get_json_flag(source, "collapsed");
    for (const char* key : {"assetIds", "expandedAssetIds", "referenceAssetIds"}) {
        if (source.is_object() && source.contains(key)) node[key] = check_id_list(source[key]);
    }
    const Json& versions = get_json_member(source, "imageVersions");
    if (versions.is_array()) node["imageVersions"] = convert_all(versions, check_id_list);
    const Json& selections = get_json_member(source, "selections");
    if (selections.is_array()) node["selections"] = convert_all(selections, copy_fields(selection_keys));
    const Json& layers = get_json_member(source, "imageLayerStack");
    if (layers.is_object()) {
        Json& stack = node["imageLayerStack"] = copy_allowed_fields(layers, layer_stack_keys);
        stack["items"] = convert_all(get_json_array(layers, "items"), copy_fields(layer_keys));
    }
    const Json& cut = get_json_member(source, "audioEdit");
    if (cut.is_object()) {
        Json& edit = node["audioEdit"] = copy_allowed_fields(cut, audio_edit_keys);
        edit["segments"] = convert_all(get_json_array(cut, "segments"), copy_fields(audio_segment_keys));
    }
    static const Keys data_keys = find_data_keys("shared"), given_data_ids = find_data_keys("given");
    const Json& data = get_json_member(source, "data");
    node["data"] = copy_allowed_fields(data, data_keys);
    copy_given_ids(node["data"], data, given_data_ids);
    const bool has_asset
        = get_json_member(node, "assetId").is_string() || !get_json_array(node, "assetIds").empty();
    node["status"] = has_asset ? "ready" : "idle";
    return node;
}

Json sanitize_template_link(const Json& source)
{
    Json link = copy_allowed_fields(source, link_keys);
    for (const char* end : {"from", "to"}) {
        link[end] = copy_allowed_fields(get_json_member(source, end), link_end_keys);
    }
    return link;
}

Json sanitize_template_group(const Json& source)
{
    Json group = copy_allowed_fields(source, group_keys);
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
    clean["notes"] = convert_all(notes, copy_fields(note_keys));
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
