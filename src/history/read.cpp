#include "base/error.h"
#include "history/handlers.h"
#include "history/view.h"
#include "records/canvases.h"
#include "store/app_data.h"

http::Response get_history_entry(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    const std::string user = ensure_local_user(state);
    const DataLock lock(state);
    const SharedJson document = load_app_data(lock);
    try {
        const StoredDocument canvas = load_owned_canvas(state, id, user);
        const std::size_t items = get_json_array((*canvas)["state"], "items").size();
        const CanvasEntryText entry(build_canvas_history_entry(*canvas, items, *document));
        return http::bytes(200, "application/json", entry.before + *canvas.text + entry.after);
    } catch (const InternalError&) {
        // No canvas of the user that can be shown; the id may be that of a work.
    }
    const SharedWorks works = load_works(lock);
    const Work* const work = works->find_live(id, user);
    if (!work) throw make_not_found_error("作品不存在");
    return http::json(200, build_history_entry_view(work->record(), *works, *document));
}
