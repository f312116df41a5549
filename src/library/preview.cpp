#include <utility>

#include "base/ids.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/models.h"
#include "library/place.h"
#include "library/store.h"
#include "library/template.h"

http::Response preview_template_item(AppState& state, const http::Request& request)
{
    const auto id = parse_uuid(request.path("id"));
    if (!id) throw damaged_resource();
    auto [item, graph] = open_shared_library(state).reach([id = *id](const SharedFolder& folder) {
        const Item item = read_item(folder.below("items"), id, ItemState::live);
        if (item.kind != "template") throw bad_request_error("该资源不是画布模板");
        Json graph = read_template_graph(folder, item);
        for (const std::string& name : collect_template_asset_refs(graph)) library_asset_mime_type(name);
        return std::pair(item_to_json(item), std::move(graph));
    });
    const std::set<std::string> missing = find_template_models(*load_effective_api_settings(state), graph);
    return http::json(200, {{"item", item}, {"graph", graph}, {"missingModels", missing}});
}
