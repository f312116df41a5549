#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "records/reclaim_file.h"
#include "store/state.h"

/// The files of a deleted work are named by a record of their own,
/// "history-storage-cleanup/{uuid}.json", from before its rows leave the application data until the last file
/// is gone.

/// Writes such a record: {`ownerId`, `requestedBy`, `generationId`, `paths`}. Returns its name below the data
/// root. Throws InternalError.
std::string write_cleanup_record(const DataLock& lock, const Json& record);

/// Removes the files that a record names, then the record. Does nothing while the work is still there.
/// Takes the data lock. Throws ApiError 400 "历史资产回收记录无效，已保留等待核对", and as
/// reclaim_asset_file; the record then stays.
void reclaim_history_assets(
    AppState& state, ReclaimPass& pass, std::string_view record_name, const Json& record);

/// Finishes in the background what deletions have left, unless that was done within the last minute. Called
/// at every start and look at the history. Returns at once; the caller may hold the data lock.
void schedule_storage_cleanup(AppState& state);
