#pragma once

#include <filesystem>

#include "base/separate_files.h"

/// Lies in every folder that a program keeps for itself, and says nothing by being there.
inline constexpr const char* folder_lock_name = ".in-use";

/// Keeps a folder for this program, so that no second one overwrites what it saves there. Ends with the
/// program, however it ends. File systems without locks do without.
class FolderLock {
public:
    /// Waits a few seconds for a program that is just ending. Throws InternalError, naming the folder, when
    /// another one goes on using it.
    explicit FolderLock(const std::filesystem::path& folder);

private:
    SeparateFiles files_;
};
