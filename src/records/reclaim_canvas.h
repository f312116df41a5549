#pragma once

#include <string_view>

#include "base/json.h"
#include "records/canvas_works.h"
#include "records/reclaim_file.h"

/// The works of the user that this canvas uses and no other one that is there: they go with it. Favourites
/// stay, and the history lists them. Throws InternalError while any canvas cannot be read, since it may use
/// them all.
WorkIds find_works_of_canvas_alone(
    const DataLock& lock, std::string_view user_id, std::string_view canvas_id);

/// Whether a deleted canvas still holds files or works, by its fields outside of `state`.
bool is_reclaim_due(const Json& canvas);

/// Gives back what a deleted canvas still holds: the files of its `assets` folder, and the works that it
/// alone has used. Each step is stored before the next begins, so that a later call goes on where one was cut
/// off. Does nothing while the canvas is not deleted or has unfinished work. Takes the data lock again and
/// again. Throws ApiError or InternalError; what is left then stays for the next call.
void reclaim_deleted_canvas_storage(
    AppState& state, ReclaimPass& pass, std::string_view user_id, std::string_view canvas_id);

/// Adds to a list of texts what lies beside the journals of works, then their stored files, in the
/// order of their records and each once. Throws InternalError.
void add_work_file_paths(const DataLock& lock, const WorkIds& ids, Json& paths);

/// Takes the records of works out of the application data, with all that belongs to them. Throws
/// InternalError.
void remove_works(const DataLock& lock, const WorkIds& ids);
