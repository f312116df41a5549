#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "store/files.h"

/// SHA-256 digests of stored files, kept while a file stays the same: it is hashed once, not at every
/// request. Kept in AppState::shared.
class DigestTable {
public:
    /// The digest in hexadecimal. Reads the file as a stream; whoever asks for the same file meanwhile
    /// waits for the one result. Throws InternalError.
    std::string digest(const std::filesystem::path& path);

    /// A file with that digest, among those that were asked for.
    std::optional<std::filesystem::path> find(const std::string& digest);

private:
    struct Entry {
        std::mutex mutex;
        FileIdentity identity;
        std::string digest;
    };

    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<Entry>> entries_;
    std::unordered_map<std::string, std::filesystem::path> files_; // the last one with each digest
};
