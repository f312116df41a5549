#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

/// Refuses ".." anywhere in the path and a link in any part that exists. Throws InternalError.
void check_data_path(const std::filesystem::path& path);

/// Joins a relative path below the data root. "/" and "\" both separate, so paths that were stored on
/// Windows still open. Every part must be a plain name. Throws InternalError.
std::filesystem::path validate_data_root(const std::filesystem::path& root, std::string_view relative);

/// The whole file. Throws InternalError; is_not_found_error tells a missing file from other failures.
std::string read_file(const std::filesystem::path& path);

/// Checks the path, then reads one JSON value. A damaged file is left as it is.
Json read_json_guarded(const std::filesystem::path& path);

/// What read_json_guarded does with the text of a file.
Json parse_stored_json(std::string_view text);

/// Replaces the file in one step: readers see the old or the new content, never a part. Missing
/// folders are made.
void write_file_atomically(const std::filesystem::path& path, std::string_view bytes);
void write_json_file(const std::filesystem::path& path, const Json& value);

/// What tells one state of a file from the next: as long as it is equal, a parsed copy is still valid.
struct FileIdentity {
    std::uint64_t device = 0;
    std::uint64_t inode = 0;
    std::uint64_t size = 0;
    std::int64_t changed_ns = 0;

    bool operator==(const FileIdentity&) const = default;
};

/// Nothing when there is no such file. Throws InternalError for every other failure.
std::optional<FileIdentity> identify_file(const std::filesystem::path& path);
