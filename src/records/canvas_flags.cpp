#include "records/canvas_flags.h"

#include "base/error.h"
#include "records/journals.h"
#include "records/make_room.h"
#include "records/reclaim_canvas.h"
#include "records/unfinished_work.h"
#include "store/app_data.h"

namespace {

constexpr const char* public_keys[]
    = {"publicTitle", "publicProjectName", "publicProjectType", "publicDrawingType"};
constexpr const char* flag_keys[] = {"isFavorite", "historyDeleted"};

StoredDocument change_flags(AppState& state, const std::string& user, std::string_view canvas_id,
    const Json& patch, DeletedCanvases deleted)
{
    const DataLock lock(state);
    const StoredDocument stored = load_owned_canvas(state, canvas_id, user, deleted);
    if (get_json_flag(*stored, "historyDeleted") && get_json_member(patch, "historyDeleted") == false) {
        throw make_not_found_error("作品已删除");
    }
    if (get_json_flag(patch, "historyDeleted") && has_unfinished_work(state, canvas_id)) {
        throw ApiError(409, "画布仍有未完成任务，请等待任务结束后再删除");
    }

    if (get_json_flag(patch, "historyDeleted")) make_room_for_deletion(state);
    Json canvas = *stored;
    if (patch.is_object()) {
        for (const char* key : flag_keys) {
            if (!patch.contains(key)) continue;
            if (!patch[key].is_boolean()) throw bad_request_error("参数无效");
            canvas[key] = patch[key];
        }
        for (const char* key : public_keys) {
            if (patch.contains(key)) canvas[key] = patch[key];
        }
    }
    if (get_json_flag(canvas, "historyDeleted")) {
        canvas["published"] = nullptr;
        canvas["assetCleanupPending"] = true;
        canvas["storageCleanupComplete"] = false;
    }
    return save_canvas(lock, std::move(canvas));
}

}

StoredDocument patch_canvas_flags(
    AppState& state, std::string_view canvas_id, const Json& patch, DeletedCanvases deleted)
{
    const std::string user = ensure_local_user(state);
    if (get_json_flag(patch, "historyDeleted")) read_all_journals(state);
    const StoredDocument saved = change_flags(state, user, canvas_id, patch, deleted);
    if (!get_json_flag(patch, "historyDeleted")) return saved;
    try {
        ReclaimPass pass;
        reclaim_deleted_canvas_storage(state, pass, user, canvas_id);
    } catch (const std::exception& error) {
        report_pending_reclaim("画布已删除，资产回收待重试: ", error);
    }
    return read_canvas_file(state, canvas_id);
}
