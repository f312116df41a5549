#include "base/ids.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/place.h"
#include "library/texts.h"

http::Response edit_item_metadata(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const auto id = parse_uuid(request.path("id"));
    if (!id) throw damaged_resource();
    const LibraryContext library = open_shared_library(state);
    const Item edited = library.change([=, publisher_id = library.publisher_id](const SharedFolder& folder) {
        const SharedFolder items = folder.below("items");
        Item item = read_item(items, *id, ItemState::live);
        if (!is_editable_item(item, publisher_id)) {
            throw ApiError(403, "只能整理自己发布的素材和提示词");
        }
        const Json& known = get_json_member(body, "updatedAt");
        if (known.is_string() && known != item.updated_at) {
            throw bad_request_error("资源已更新，请重新打开后再整理");
        }
        auto [title, tags] = read_share_title_and_tags(body);
        item.title = std::move(title);
        item.tags = std::move(tags);
        bump_item_updated_at(item);
        replace_item(items, item, ItemState::live);
        return item;
    });
    return http::json(200, describe_item(edited, library.publisher_id));
}
