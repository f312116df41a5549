#pragma once

#include <string_view>

#include "base/json.h"
#include "records/canvas_works.h"
#include "records/reclaim_file.h"

/// Gives back what a deleted canvas still holds: the files of its `assets` folder, and the works that only
/// its own picture edits have produced. Each step is stored before the next begins, so that a later call goes
/// on where one was cut off. Does nothing while the canvas is not deleted or has unfinished work. Takes the
/// data lock. Throws ApiError or InternalError; what is left then stays for the next call.
void reclaim_deleted_canvas_storage(
    AppState& state, ReclaimPass& pass, std::string_view user_id, std::string_view canvas_id);

/// Adds to a list of texts what lies beside the journals of works, then their stored files, in the
/// order of their records and each once. Throws InternalError.
void add_work_file_paths(const DataLock& lock, const WorkIds& ids, Json& paths);

/// Takes the records of works out of the application data, with all that belongs to them. Throws
/// InternalError.
void remove_works(const DataLock& lock, const WorkIds& ids);
