#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "store/files.h"

/// What is worth knowing of many files, kept in memory for as long as each file stays the same.
template <class Value>
class FileTable {
public:
    using Shared = std::shared_ptr<const Value>;

    /// Calls `read(path, identity)` for a new or changed file; it returns the value and says which state
    /// of the file it has read. Throws InternalError for a missing file.
    template <class Read>
    Shared get(const std::filesystem::path& path, const Read& read)
    {
        const auto current = identify_file(path);
        if (current) {
            const std::lock_guard lock(mutex_);
            const auto row = rows_.find(path.native());
            if (row != rows_.end() && row->second.identity == *current) return row->second.value;
        }
        FileIdentity identity;
        Value value = read(path, identity);
        return put(path, identity, std::move(value));
    }

    /// For the writer of a file.
    Shared put(const std::filesystem::path& path, const FileIdentity& identity, Value value)
    {
        auto shared = std::make_shared<const Value>(std::move(value));
        const std::lock_guard lock(mutex_);
        rows_.insert_or_assign(path.native(), Row{identity, shared});
        return shared;
    }

private:
    struct Row {
        FileIdentity identity;
        Shared value;
    };

    std::mutex mutex_;
    std::unordered_map<std::string, Row> rows_;
};
