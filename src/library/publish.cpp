#include <algorithm>
#include <functional>
#include <optional>
#include <set>

#include "base/ids.h"
#include "base/time.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/models.h"
#include "library/place.h"
#include "library/store.h"
#include "library/template.h"
#include "library/texts.h"
#include "models/longest_prompt.h"
#include "records/canvases.h"
#include "store/app_data.h"

namespace {

/// Copies an asset of the canvas into the library and returns its name there.
using CopyAsset = std::function<std::string(std::string_view asset_id)>;
/// The same for what an edit keeps of a sound; nothing when that is all of it.
using CopySoundPart = std::function<std::optional<std::string>(std::string_view asset_id, const Json& edit)>;

/// "image" for "image/png".
std::string media_kind(std::string_view file_name)
{
    const std::string_view type = library_asset_mime_type(file_name);
    return std::string(type.substr(0, type.find('/')));
}

void fill_media(Item& item, const Json& body, const CopyAsset& copy_asset)
{
    item.file = item.cover = copy_asset(get_json_str(body, "assetId"));
    item.kind = media_kind(*item.file);
    if (item.kind != "image" && item.kind != "video") throw damaged_resource();
}

/// What is shared as a group must be just one group with all its members.
void check_is_one_group(const Json& graph)
{
    std::set<std::string> ids, members;
    for (const char* list : {"nodes", "notes"}) {
        for (const Json& element : graph[list]) ids.insert(get_json_str(element, "id"));
    }
    const Json& groups = graph["groups"];
    if (groups.size() == 1) groups[0]["memberIds"].get_to(members);
    if (ids.size() < 2 || ids != members) throw bad_request_error("请选择一个已有分组再分享");
}

/// What was cut off a sound stays behind: its card names a file of what it plays, and no edit any more.
void name_sound_part(Json& node, const CopySoundPart& copy_part, std::map<std::string, std::string>& names)
{
    const Json edit = get_json_member(node, "audioEdit");
    const Json& segments = get_json_array(edit, "segments");
    if (segments.empty()) return;
    const std::string& sound = get_json_str(segments[0], "sourceAssetId");
    const auto part = copy_part(sound, edit);
    if (!part) return;
    names[*part] = *part;
    if (get_json_str(node, "assetId") == sound) node["assetId"] = *part;
    if (node.contains("assetIds")) std::ranges::replace(node["assetIds"], Json(sound), Json(*part));
    node.erase("audioEdit");
}

void fill_template(AppState& state, Item& item, const Json& body, const LibraryContext& library,
    const CopyAsset& copy_asset, const CopySoundPart& copy_sound_part)
{
    Json graph = sanitize_template_graph(get_json_member(body, "graph"));
    name_template_models(*load_effective_api_settings(state), graph);
    const std::string& scope = get_json_str(body, "workflowScope");
    if (scope == "group") check_is_one_group(graph);
    if (scope == "group" || scope == "canvas")
        item.workflow_scope = scope;
    else if (!scope.empty())
        throw damaged_resource();
    const std::string& background = get_json_str(body, "background");
    if (background == "plain" || background == "dots" || background == "grid") item.background = background;
    item.kind = "template";
    item.node_count = graph["nodes"].size();

    std::map<std::string, std::string> names;
    for (Json& node : graph["nodes"]) name_sound_part(node, copy_sound_part, names);
    for (const std::string& asset_id : collect_template_asset_refs(graph)) {
        std::string& name = names[asset_id];
        if (name.empty()) name = copy_asset(asset_id);
        if (!item.cover && media_kind(name) != "audio") item.cover = name;
    }
    rewrite_template_asset_refs(graph, names);
    item.file = store_template_graph(library, graph);
}

}

http::Response publish_shared_item(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const LibraryContext library = open_shared_library(state);
    check_share_text(library.author_name, longest_author_name);
    auto [title, tags] = read_share_title_and_tags(body);

    Item item;
    item.id = new_uuid();
    item.title = std::move(title);
    item.tags = std::move(tags);
    item.author = library.author_name;
    item.publisher = make_publisher_hash(item.id, library.publisher_id);
    item.updated_at = format_now_rfc3339();

    const std::string& kind = get_json_str(body, "kind");
    if (kind == "prompt") {
        item.kind = kind;
        item.prompt = check_share_text(get_json_str(body, "prompt"), longest_prompt);
    } else {
        const std::string user = ensure_local_user(state);
        const SharedJson canvas = load_owned_canvas(state, get_json_str(body, "canvasId"), user).value;
        const auto cancelled = [&] { return request.client_gone(); };
        const CopyAsset copy_asset = [&](std::string_view asset_id) {
            return copy_canvas_asset_to_library(state, *canvas, asset_id, library, cancelled);
        };
        const CopySoundPart copy_sound_part = [&](std::string_view asset_id, const Json& edit) {
            return copy_sound_part_to_library(state, *canvas, asset_id, edit, library, cancelled);
        };
        if (kind == "media")
            fill_media(item, body, copy_asset);
        else if (kind == "template")
            fill_template(state, item, body, library, copy_asset, copy_sound_part);
        else
            throw damaged_resource();
    }
    library.reach([item](const SharedFolder& folder) { add_item(folder.below("items"), item); });
    return http::json(200, describe_item(item, library.publisher_id));
}
