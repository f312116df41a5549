#include <map>
#include <vector>

#include "base/ids.h"
#include "base/text.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/models.h"
#include "library/place.h"
#include "library/store.h"
#include "library/template.h"
#include "library/texts.h"
#include "media/recording.h"
#include "models/longest_prompt.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/new_canvas.h"
#include "store/app_data.h"
#include "store/data_folder.h"

namespace {

constexpr std::size_t longest_canvas_title = 100;

/// A picture, video or prompt as a graph of one node.
Json make_node_graph(const Item& item)
{
    Json node{{"id", new_uuid()}, {"title", check_share_text(item.title, longest_title)}, {"x", 0}, {"y", 0},
        {"width", 360}, {"height", 180}, {"collapsed", false}, {"status", "ready"},
        {"data", {{"followInput", false}}}};
    if (item.kind == "prompt") {
        if (!item.prompt) throw damaged_resource();
        node["kind"] = "text-display";
        node["prompt"] = check_share_text(*item.prompt, longest_prompt);
    } else {
        if (!item.file) throw damaged_resource();
        const std::string_view type = library_asset_mime_type(*item.file);
        if (!type.starts_with(item.kind + "/")) throw damaged_resource();
        node["kind"] = item.kind + "-display";
        node["data"]["mimeType"] = type;
        node["assetId"] = *item.file;
        node["assetIds"] = {*item.file};
    }
    return {{"nodes", {node}}, {"links", Json::array()}, {"notes", Json::array()}, {"groups", Json::array()}};
}

/// The graph of an item, its media stored one after another: `store(type, bytes)` returns the record of a new
/// canvas asset.
template <class Store>
Json import_graph(AppState& state, const LibraryContext& library, const Item& item, const Store& store)
{
    Json graph = item.kind == "template"
        ? library.reach([=](const SharedFolder& folder) { return read_template_graph(folder, item); })
        : make_node_graph(item);
    find_template_models(*load_effective_api_settings(state), graph);
    std::map<std::string, std::string> copies;
    for (const std::string& name : collect_template_asset_refs(graph)) {
        const std::string_view type = library_asset_mime_type(name);
        const std::string bytes
            = library.reach([=](const SharedFolder& folder) { return read_library_asset(folder, name); });
        copies[name] = get_json_str(store(type_of_recording(bytes, type), bytes), "id");
    }
    rewrite_template_asset_refs(graph, copies);
    return graph;
}

/// The canvas itself stays as it is; the page puts the graph into it.
Json import_into_canvas(AppState& state, const LibraryContext& library, const Item& item, const Json& canvas)
{
    std::vector<Json> stored;
    try {
        return import_graph(state, library, item, [&](std::string_view type, const std::string& bytes) {
            return stored.emplace_back(add_canvas_asset(state, canvas, bytes, type));
        });
    } catch (...) {
        for (const Json& record : stored) remove_canvas_asset(state, record);
        throw;
    }
}

Json make_canvas_for(const Item& item, const std::string& user)
{
    if (item.kind != "template" || item.workflow_scope == "group") {
        throw bad_request_error("只有整张画布模板可以新建画布");
    }
    Json canvas = new_canvas_document(user, nullptr);
    canvas["title"] = first_code_points(check_share_text(item.title, longest_title), longest_canvas_title);
    if (item.background == "dots" || item.background == "grid" || item.background == "plain") {
        canvas["state"]["background"] = *item.background;
    }
    return canvas;
}

/// Returns the id of the new canvas. Nobody knows it before it is stored, so its files need no lock.
std::string import_as_new_canvas(
    AppState& state, const LibraryContext& library, const Item& item, Json canvas)
{
    const std::string id = get_json_str(canvas, "id");
    NewCanvasFolder folder(state, canvas);
    canvas["state"]["dataflow"]
        = import_graph(state, library, item, [&](std::string_view type, const std::string& bytes) {
              return store_canvas_asset(state, canvas, bytes, type);
          });
    validate_canvas_state(canvas["state"]);
    write_canvas(DataLock(state), std::move(canvas));
    folder.keep();
    return id;
}

}

http::Response import_shared_item(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const auto id = parse_uuid(get_json_str(body, "id"));
    if (!id) throw damaged_resource();
    const LibraryContext library = open_shared_library(state);
    const Item item = library.reach([id = *id](const SharedFolder& folder) {
        return read_item(folder.below("items"), id, ItemState::live);
    });
    const std::string user = ensure_local_user(state);
    if (get_json_flag(body, "newCanvas")) {
        const std::string canvas_id = import_as_new_canvas(state, library, item, make_canvas_for(item, user));
        return http::json(200, {{"canvasId", canvas_id}});
    }
    const StoredDocument canvas = load_owned_canvas(state, get_json_str(body, "canvasId"), user);
    return http::json(200, {{"graph", import_into_canvas(state, library, item, *canvas)}});
}
