#include "canvas/tutorial.h"

#include "base/json.h"
#include "base/resources.h"
#include "base/time.h"
#include "records/canvases.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// {"canvas", "legacyState"}: the latter is what the previous version had put there.
const Json& tutorial()
{
    static const Json document = parse_json(resource_text("canvas/tutorial.json"));
    return document;
}

/// Looking around changes only these two.
Json without_viewport(Json state)
{
    state.erase("view");
    state.erase("selectedId");
    return state;
}

bool is_untouched(const Json& canvas, const std::string& owner_id)
{
    return !get_json_flag(canvas, "historyDeleted") && get_json_str(canvas, "ownerId") == owner_id
        && get_json_str(canvas, "title") == get_json_str(tutorial()["canvas"], "title")
        && get_json_member(canvas, "projectId").is_null() && get_json_member(canvas, "published").is_null()
        && get_json_array(canvas, "generationIds").empty()
        && json_equal(without_viewport(canvas["state"]), without_viewport(tutorial()["legacyState"]));
}

}

void seed_tutorial_canvas(const DataLock& lock, const std::string& owner_id)
{
    const AppState& state = lock.state();
    const Json& current = tutorial()["canvas"];
    const std::string& id = get_json_str(current, "id");
    if (!identify_file(data_path(state, data_names::canvas(id)))) {
        Json canvas = current;
        canvas["ownerId"] = owner_id;
        canvas["createdAt"] = canvas["updatedAt"] = format_now_rfc3339();
        write_canvas(lock, std::move(canvas));
        return;
    }
    const StoredDocument stored = read_canvas_file(state, id);
    if (!is_untouched(*stored, owner_id)) return;
    Json canvas = *stored;
    canvas["state"] = current["state"];
    save_canvas(lock, std::move(canvas));
}
