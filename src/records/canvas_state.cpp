#include <unordered_set>

#include "base/error.h"
#include "base/ids.h"
#include "records/canvases.h"

namespace {

constexpr std::size_t max_items = 200;
constexpr std::size_t max_nodes = 500;
constexpr std::size_t max_links = 2000;
constexpr double longest_side = 100'000;

bool is_length(const Json& value)
{
    return value.is_number() && value.get<double>() > 0 && value.get<double>() <= longest_side;
}

bool is_valid_view(const Json& view)
{
    const Json& scale = get_json_member(view, "scale");
    return get_json_member(view, "x").is_number() && get_json_member(view, "y").is_number()
        && scale.is_number() && scale.get<double>() > 0;
}

bool is_valid_item(const Json& item)
{
    return is_uuid_text(get_json_str(item, "id")) && is_uuid_text(get_json_str(item, "assetId"))
        && is_length(get_json_member(item, "width")) && is_length(get_json_member(item, "height"))
        && get_json_member(item, "x").is_number() && get_json_member(item, "y").is_number();
}

void add_texts(const Json& list, std::set<std::string>& ids)
{
    if (!list.is_array()) return;
    for (const Json& element : list) {
        if (element.is_string()) ids.insert(element.get<std::string>());
    }
}

}

const Json& find_canvas_item(const Json& canvas, std::string_view item_id)
{
    for (const Json& item : get_json_array(get_json_member(canvas, "state"), "items")) {
        const Json& id = get_json_member(item, "id");
        if (id.is_string() && id.get_ref<const std::string&>() == item_id) return item;
    }
    throw ApiError(404, "图片不存在");
}

void validate_canvas_state(const Json& canvas_state)
{
    const ApiError invalid = bad_request_error("画布数据无效");
    const Json& items = get_json_member(canvas_state, "items");
    if (!items.is_array() || items.size() > max_items
        || !is_valid_view(get_json_member(canvas_state, "view"))) {
        throw invalid;
    }
    std::unordered_set<std::string_view> ids;
    for (const Json& item : items) {
        if (!is_valid_item(item) || !ids.insert(get_json_str(item, "id")).second) throw invalid;
    }
    const Json& dataflow = get_json_member(canvas_state, "dataflow");
    if (get_json_array(dataflow, "nodes").size() > max_nodes
        || get_json_array(dataflow, "links").size() > max_links) {
        throw bad_request_error("画布节点或连线过多");
    }
}

void collect_referenced_asset_ids(const Json& value, std::set<std::string>& ids)
{
    if (value.is_array()) {
        for (const Json& element : value) collect_referenced_asset_ids(element, ids);
    }
    if (!value.is_object()) return;
    for (const auto& [key, member] : value.get_ref<const Json::object_t&>()) {
        if (key == "assetId" || key.ends_with("AssetId")) {
            if (member.is_string()) ids.insert(member.get<std::string>());
        } else if (key == "assetIds" || key.ends_with("AssetIds")) {
            add_texts(member, ids);
        } else if (key == "imageVersions" && member.is_array()) {
            for (const Json& versions : member) add_texts(versions, ids);
        }
        collect_referenced_asset_ids(member, ids);
    }
}
