#include "assistant/port_assets.h"

#include <algorithm>

namespace {

constexpr std::size_t never = SIZE_MAX;

std::string port_key(std::string_view node_id, std::string_view port_id)
{
    std::string key(node_id);
    key += ':';
    key += port_id;
    return key;
}

/// Puts a text at the end unless it is there already. Anything else is left out.
void add(AssetIds& assets, const Json& id)
{
    if (!id.is_string()) return;
    const std::string_view text = id.get_ref<const std::string&>();
    if (std::ranges::find(assets, text) == assets.end()) assets.push_back(text);
}

void add(AssetIds& assets, const AssetIds& more)
{
    for (const std::string_view id : more) {
        if (std::ranges::find(assets, id) == assets.end()) assets.push_back(id);
    }
}

bool is_first(const AssetIds& assets, const Json& id)
{
    return !assets.empty() && id.is_string() && id.get_ref<const std::string&>() == assets.front();
}

AssetIds own_assets(const Json& node)
{
    AssetIds assets;
    for (const Json& id : get_json_array(node, "assetIds")) add(assets, id);
    if (assets.empty()) add(assets, get_json_member(node, "assetId"));
    return assets;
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

}

PortAssets::PortAssets(const Json& dataflow)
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

AssetIds PortAssets::collect_port_assets(std::string_view node_id, std::string_view port_id)
{
    return collect(node_id, port_id).assets;
}

PortAssets::Found PortAssets::collect(std::string_view node_id, std::string_view port_id)
{
    const std::string key = port_key(node_id, port_id);
    if (const auto found = known_.find(key); found != known_.end()) return {found->second, never};
    if (const auto met = way_.find(key); met != way_.end()) return {{}, met->second};

    const auto node = nodes_.find(node_id);
    if (node == nodes_.end()) return {{}, never};
    const std::size_t place = way_.size();
    way_.emplace(key, place);
    Found found{{}, never};
    found.assets = read_node(*node->second, port_id, found.cut_at);
    way_.erase(key);

    // A port that is part of a loop carries something else when it is reached from inside the loop.
    if (found.cut_at > place) {
        known_.emplace(key, found.assets);
        found.cut_at = never;
    }
    return found;
}

AssetIds PortAssets::read_node(const Json& node, std::string_view port_id, std::size_t& cut_at)
{
    const std::string& id = get_json_str(node, "id");
    const std::string& kind = get_json_str(node, "kind");
    const Json& data = get_json_member(node, "data");
    AssetIds assets;
    if (port_id == "frame") {
        add(assets, get_json_member(node, "frameAssetId"));
        return assets;
    }
    if (kind == "mask-editor") {
        const AssetIds source = collect_input_assets(id, "source", cut_at);
        return port_id == "source-output" ? source : read_selections(node, port_id, source);
    }
    if (kind == "image-local-edit") {
        // What was made from another picture no longer counts, here and below.
        const AssetIds source = collect_input_assets(id, "source", cut_at);
        const bool crops = port_id == "crop";
        const char* const made_from = crops ? "localEditSourceAssetId" : "localEditStitchedSourceAssetId";
        if (is_first(source, get_json_member(data, made_from))) {
            add(assets, get_json_member(node, crops ? "cropAssetId" : "assetId"));
        }
        return assets;
    }
    if (kind == "image-expand") {
        const AssetIds source = collect_input_assets(id, "source", cut_at);
        const Json& made_from = get_json_member(data, "expandedFromAssetId");
        if (!source.empty() && made_from.is_string() && !is_first(source, made_from)) return assets;
    }
    assets = own_assets(node);
    if (kind != "image-display") return assets;
    if (get_json_member(data, "localImagePendingAdoption") == true) return {};

    // A copy without its links keeps the mark, but has nothing to follow and shows its own pictures.
    const Json& follows = get_json_member(data, "followInput");
    if (assets.empty() ? follows != false : follows == true && is_fed(id)) {
        assets = collect_input_assets(id, "image", cut_at);
        add(assets, collect_input_assets(id, "images", cut_at));
    }
    if (port_id == "output" && !assets.empty()) {
        const std::uint64_t active = as_unsigned(get_json_member(node, "activeIndex")).value_or(0);
        assets = {assets[std::min<std::uint64_t>(active, assets.size() - 1)]};
    }
    return assets;
}

bool PortAssets::is_fed(std::string_view display_id) const
{
    return links_.contains(port_key(display_id, "image")) || links_.contains(port_key(display_id, "images"));
}

AssetIds PortAssets::collect_input_assets(
    std::string_view node_id, std::string_view port_id, std::size_t& cut_at)
{
    AssetIds assets;
    const auto links = links_.find(port_key(node_id, port_id));
    if (links == links_.end()) return assets;
    for (const Json* link : links->second) {
        const Json& from = get_json_member(*link, "from");
        const std::string& from_port = get_json_str(from, "portId");
        const Json& pinned = get_json_member(*link, "pinnedImageAssetId");
        if (from_port == "output" && pinned.is_string()) {
            add(assets, pinned);
            continue;
        }
        const Found found = collect(get_json_str(from, "nodeId"), from_port);
        add(assets, found.assets);
        cut_at = std::min(cut_at, found.cut_at);
    }
    return assets;
}
