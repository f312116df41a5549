#include "records/port_values.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace {

constexpr std::size_t longest_text = 100'000;

std::string port_key(std::string_view node_id, std::string_view port_id)
{
    std::string key(node_id);
    key += ':';
    key += port_id;
    return key;
}

void add(AssetIds& assets, std::string_view id)
{
    if (std::ranges::find(assets, id) == assets.end()) assets.push_back(id);
}

/// Anything but a text is left out.
void add(AssetIds& assets, const Json& id)
{
    if (id.is_string()) add(assets, std::string_view(id.get_ref<const std::string&>()));
}

AssetIds one_asset(const Json& id)
{
    AssetIds assets;
    add(assets, id);
    return assets;
}

AssetIds join_assets(const std::vector<PortValue>& values)
{
    AssetIds assets;
    for (const PortValue& value : values) {
        for (const std::string_view id : value.assets) add(assets, id);
    }
    return assets;
}

bool is_first(const AssetIds& assets, const Json& id)
{
    return !assets.empty() && id.is_string() && id.get_ref<const std::string&>() == assets.front();
}

/// What the node holds itself, whatever arrives at its inputs.
PortValue own_content(const Json& node)
{
    PortValue content;
    for (const Json& id : get_json_array(node, "assetIds")) add(content.assets, id);
    if (content.assets.empty()) add(content.assets, get_json_member(node, "assetId"));
    const Json& edit = get_json_member(node, "audioEdit");
    if (edit.is_object()) content.audio_edit = &edit;
    return content;
}

std::string last_answer(const Json& chat)
{
    const Json& messages = get_json_array(chat, "messages");
    const auto answer = std::find_if(messages.rbegin(), messages.rend(),
        [](const Json& message) { return get_json_str(message, "role") == "assistant"; });
    return answer == messages.rend() ? "" : get_json_str(*answer, "content");
}

/// The selections that were made in the picture that the editor shows now.
AssetIds read_selections(const Json& node, std::string_view port_id, const AssetIds& source)
{
    AssetIds assets;
    for (const Json& selection : get_json_array(node, "selections")) {
        if (!is_first(source, get_json_member(selection, "sourceAssetId"))) continue;
        if (port_id == "selections"
            || json_equal(get_json_member(selection, "id"), get_json_member(node, "publishedSelectionId"))) {
            add(assets, get_json_member(selection, "assetId"));
        }
    }
    return assets;
}

/// The inputs of a display that feed what it shows.
std::vector<std::string_view> main_inputs(std::string_view kind)
{
    if (kind == "image-display") return {"image", "images"};
    return {kind.substr(0, kind.find('-'))};
}

bool is_edit_of(const Json* edit, std::string_view asset_id)
{
    if (!edit) return false;
    const Json& segments = get_json_array(*edit, "segments");
    return !segments.empty() && get_json_member(segments.front(), "sourceAssetId") == asset_id;
}

}

PortValues::PortValues(const Json& dataflow)
{
    for (const Json& node : get_json_array(dataflow, "nodes")) {
        const Json& id = get_json_member(node, "id");
        if (id.is_string()) nodes_.try_emplace(id.get_ref<const std::string&>(), &node);
    }
    for (const Json& link : get_json_array(dataflow, "links")) {
        const Json& to = get_json_member(link, "to");
        links_[port_key(get_json_str(to, "nodeId"), get_json_str(to, "portId"))].push_back(&link);
    }
}

const Json* PortValues::find_node(std::string_view node_id) const
{
    const auto node = nodes_.find(node_id);
    return node == nodes_.end() ? nullptr : node->second;
}

PortValue PortValues::find_value(std::string_view node_id, std::string_view port_id)
{
    const std::string key = port_key(node_id, port_id);
    if (const auto found = known_.find(key); found != known_.end()) return found->second;
    if (const auto met = way_.find(key); met != way_.end()) {
        cut_at_ = std::min(cut_at_, met->second);
        return {};
    }
    const Json* const node = find_node(node_id);
    if (!node) return {};

    const std::size_t place = way_.size(), cut_before = std::exchange(cut_at_, SIZE_MAX);
    way_.emplace(key, place);
    PortValue value = read_node(*node, port_id);
    way_.erase(key);

    // A port that is part of a loop carries something else when it is reached from inside the loop.
    if (cut_at_ > place) {
        known_.emplace(key, value);
        cut_at_ = cut_before;
    } else {
        cut_at_ = std::min(cut_at_, cut_before);
    }
    return value;
}

std::vector<PortValue> PortValues::find_arriving(std::string_view node_id, std::string_view port_id)
{
    std::vector<PortValue> values;
    const auto links = links_.find(port_key(node_id, port_id));
    if (links == links_.end()) return values;
    for (const Json* link : links->second) {
        const Json& from = get_json_member(*link, "from");
        const std::string& from_port = get_json_str(from, "portId");
        const Json& pinned = get_json_member(*link, "pinnedImageAssetId");
        if (from_port == "output" && pinned.is_string())
            values.push_back({one_asset(pinned)});
        else
            values.push_back(find_value(get_json_str(from, "nodeId"), from_port));
    }
    return values;
}

PortValue PortValues::read_node(const Json& node, std::string_view port_id)
{
    const std::string& kind = get_json_str(node, "kind");
    const Json& data = get_json_member(node, "data");
    if (port_id == "frame") return {one_asset(get_json_member(node, "frameAssetId"))};
    if (port_id == "transcript") return {.text = get_json_str(node, "transcript")};
    if (kind == "ai-chat") return {.text = last_answer(node)};
    if (kind == "image-prompt-extract") return {.text = get_json_str(node, "prompt")};
    if (kind.ends_with("-display")) return read_display(node, port_id);
    if (kind == "mask-editor") {
        const AssetIds source = find_source(node);
        return {port_id == "source-output" ? source : read_selections(node, port_id, source)};
    }
    if (kind == "image-local-edit") {
        // What was made from another picture no longer counts, here and below.
        const bool crops = port_id == "crop";
        const char* const made_from = crops ? "localEditSourceAssetId" : "localEditStitchedSourceAssetId";
        if (!is_first(find_source(node), get_json_member(data, made_from))) return {};
        return {one_asset(get_json_member(node, crops ? "cropAssetId" : "assetId"))};
    }
    if (kind == "image-expand") {
        const AssetIds source = find_source(node);
        const Json& made_from = get_json_member(data, "expandedFromAssetId");
        if (!source.empty() && made_from.is_string() && !is_first(source, made_from)) return {};
    }
    PortValue content = own_content(node);
    if (kind == "file-link") content.text = get_json_str(node, "transcript");
    return content;
}

PortValue PortValues::read_display(const Json& node, std::string_view port_id)
{
    const std::vector<PortValue> shown = find_shown(node);
    if (get_json_str(node, "kind") == "text-display") return {.text = join_texts(shown)};
    if (get_json_flag(get_json_member(node, "data"), "localImagePendingAdoption")) return {};

    PortValue value{join_assets(shown)};
    if (port_id == "outputs" || value.assets.empty()) return value;
    const std::uint64_t active = as_unsigned(get_json_member(node, "activeIndex")).value_or(0);
    value.assets = {value.assets[std::min<std::uint64_t>(active, value.assets.size() - 1)]};
    for (const PortValue& source : shown) {
        if (!value.audio_edit && is_edit_of(source.audio_edit, value.assets.front()))
            value.audio_edit = source.audio_edit;
    }
    return value;
}

/// The node's own content, or what it follows.
std::vector<PortValue> PortValues::find_shown(const Json& node)
{
    const std::string &id = get_json_str(node, "id"), &kind = get_json_str(node, "kind");
    const std::vector<std::string_view> inputs = main_inputs(kind);
    PortValue own = own_content(node);
    if (kind == "text-display") own = {.text = get_json_str(node, "prompt")};

    // A copy without its links keeps the mark, but has nothing to follow and shows its own content.
    const Json& follows = get_json_member(get_json_member(node, "data"), "followInput");
    const bool is_fed = std::ranges::any_of(
        inputs, [&](std::string_view port_id) { return links_.contains(port_key(id, port_id)); });
    const bool is_empty = own.assets.empty() && own.text.empty();
    if (is_empty ? kind == "image-display" && follows == false : follows != true || !is_fed) return {own};

    std::vector<PortValue> shown;
    for (const std::string_view port_id : inputs)
        std::ranges::move(find_arriving(id, port_id), std::back_inserter(shown));
    return shown;
}

/// The picture that an editor works on comes first.
AssetIds PortValues::find_source(const Json& node)
{
    return join_assets(find_arriving(get_json_str(node, "id"), "source"));
}

std::string join_texts(const std::vector<PortValue>& values)
{
    std::string joined;
    for (const PortValue& value : values) {
        if (joined.size() > longest_text) break;
        if (trim(value.text).empty()) continue;
        if (!joined.empty()) joined += '\n';
        joined += value.text;
    }
    return joined;
}
