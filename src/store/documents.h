#pragma once

#include <filesystem>
#include <list>
#include <mutex>
#include <string>
#include <unordered_map>

#include "base/json.h"
#include "store/files.h"

/// Parsed JSON files, shared as constant values for as long as the file on disk stays the same. The
/// least recently used ones are dropped beyond a total file size.
class DocumentCache {
public:
    explicit DocumentCache(std::uint64_t most_bytes = 256u << 20)
        : most_bytes_(most_bytes)
    {
    }

    /// As read_json_guarded, but parses only when the file has changed.
    SharedJson read(const std::filesystem::path& path);

    /// As write_json_file; the value becomes the cached copy.
    SharedJson write(const std::filesystem::path& path, Json value);

private:
    struct Entry {
        FileIdentity identity;
        SharedJson value;
        std::list<std::string>::iterator use;
    };

    void keep(const std::string& key, const FileIdentity& identity, SharedJson value);

    std::uint64_t most_bytes_;
    std::uint64_t bytes_ = 0;
    std::mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
    std::list<std::string> uses_; // most recent first
};
