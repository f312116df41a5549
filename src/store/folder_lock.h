#pragma once

#include <filesystem>

#include "base/descriptor.h"

/// Keeps a folder for this program, so that no second one overwrites what it saves there. Ends with the
/// program, however it ends. File systems without locks do without.
class FolderLock {
public:
    /// Waits a few seconds for a program that is just ending. Throws InternalError, naming the folder, when
    /// another one goes on using it.
    explicit FolderLock(const std::filesystem::path& folder);

private:
    Descriptor folder_;
};
