#pragma once

#include <exception>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"
#include "store/works.h"

/// Removes the files of works that were deleted for good. Whatever is in doubt stays, and the caller tries
/// again later.

/// Several removals, each with the data lock. The files that the application data names are gone through once
/// for each state of it, not for each removal.
class ReclaimPass {
public:
    /// Throws ApiError 400 "素材仍被其他记录引用，已保留等待重试" while a record names the file, and the
    /// failure of a name that cannot be understood.
    void refuse_named_file(const DataLock& lock, const std::filesystem::path& path);

private:
    void collect_named_files(const AppState& state);

    SharedJson document_; // the state that the names are from
    SharedWorks works_;
    std::vector<std::size_t> named_; // what tells these files from others
    std::exception_ptr failure_; // of the first name that cannot be resolved; those after it are not known
};

/// To be called before the lock is taken: reads the file if its removal needs to know its content, which
/// takes seconds for a film. Throws nothing.
void prepare_reclaim(const AppState& state, std::string_view stored_path);

/// Removes a file of a work, and its copy in the pool of shared contents when nobody else uses that. The path
/// is one that a record holds as `filePath`. A missing file is a success. Throws ApiError 400 for a file that
/// is still named or is none of a work, else InternalError.
void reclaim_asset_file(const DataLock& lock, ReclaimPass& pass, std::string_view stored_path);

/// The same for a list of them, each with a lock of its own: large files take a while, and so does working
/// out their contents. One that has to stay holds up no other; its failure comes at the end.
void reclaim_asset_files(AppState& state, ReclaimPass& pass, const Json& stored_paths);

/// Removes a record file. A missing one is a success. Throws InternalError.
void remove_data_file(const AppState& state, std::string_view relative_path);

/// "{stem}.{extension}" with a UUID as stem; the extension in lower case, empty for any other name.
std::string canvas_file_extension(std::string_view name);

/// Tells on standard error that a removal has to be tried again. `message` ends where the reason follows.
void report_pending_reclaim(std::string_view message, const std::exception& reason);
