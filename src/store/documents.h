#pragma once

#include <cstdint>
#include <filesystem>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "base/json.h"
#include "store/files.h"

/// A JSON file: its value, shared by all who read it, and its text, which answers take over as it is.
struct StoredDocument {
    SharedJson value;
    std::shared_ptr<const std::string> text;
    FileIdentity identity; // the state of the file that it was read from or written to

    const Json& operator*() const { return *value; }
    const Json* operator->() const { return value.get(); }
};

/// Parsed JSON files, kept for as long as the file on disk stays the same. The least recently used ones
/// are dropped beyond a total length of their texts; a parsed value takes some six times its text.
class DocumentCache {
public:
    explicit DocumentCache(std::uint64_t max_bytes = 16u << 20)
        : max_bytes_(max_bytes)
    {
    }

    /// As read_json_guarded, but parses only when the file has changed.
    StoredDocument read(const std::filesystem::path& path);

    /// As write_json_file; the value becomes the kept copy.
    StoredDocument write(const std::filesystem::path& path, Json value);

private:
    struct Entry {
        std::string path;
        StoredDocument document;
    };

    StoredDocument keep(Entry entry);

    std::uint64_t max_bytes_;
    std::uint64_t bytes_ = 0;
    std::mutex mutex_;
    std::list<Entry> entries_; // most recently used first
    std::unordered_map<std::string_view, std::list<Entry>::iterator> by_path_;
};
