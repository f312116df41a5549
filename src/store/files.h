#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/data_folder.h"

/// Everything here throws InternalError; is_not_found_error tells a missing file from other failures.

/// Refuses ".." anywhere in the path and a link in any part that exists.
void check_data_path(const std::filesystem::path& path);

/// Joins a relative path below the data root. "/" and "\" both separate, so paths that were stored on
/// Windows still open. Every part must be a plain name.
std::filesystem::path resolve_below(const std::filesystem::path& root, std::string_view relative);

/// What tells one state of a file from the next: as long as it is equal, a parsed copy is still valid.
struct FileIdentity {
    std::uint64_t device = 0;
    std::uint64_t inode = 0;
    std::uint64_t size = 0;
    std::int64_t changed_ns = 0;

    bool operator==(const FileIdentity&) const = default;
};

/// Nothing when there is no such file.
std::optional<FileIdentity> identify_file(const std::filesystem::path& path);

/// The whole file, or no more than its first bytes.
std::string read_file(const std::filesystem::path& path, std::uint64_t max_bytes = UINT64_MAX);

/// Reads a large file piece by piece. Returns the state that was read.
FileIdentity read_file_pieces(
    const std::filesystem::path& path, const std::function<void(std::string_view piece)>& take);

/// Checks the path, then reads one JSON value. A damaged file is left as it is.
Json read_json_guarded(const std::filesystem::path& path, FileIdentity* identity = nullptr);

/// Nothing when there is no such file.
std::optional<Json> read_json_if_there(const std::filesystem::path& path);

struct TextFile {
    std::string text; // without a byte-order mark
    FileIdentity identity;
};
/// Checks the path, then reads the text.
TextFile read_text_file(const std::filesystem::path& path);

/// As read_json_guarded, with what was read.
struct JsonFile : TextFile {
    Json value;
};
JsonFile read_json_file(const std::filesystem::path& path);

/// Puts the text of a JSON file that is known to be sound at the end of an answer.
void append_json_text(const std::filesystem::path& path, std::string& answer);

/// Replaces the file in one step: readers see the old or the new content, never a part. Missing
/// folders are made. Returns the state that was written.
FileIdentity write_file_atomically(const std::filesystem::path& path, std::string_view bytes);

/// `later` is for copies of what is on disk already: the system may keep the content in memory for a while,
/// and for a moment there is no file of that name.
enum class Flush { now, later };

/// The same in two steps. A large file is written and flushed first, before its writer takes a lock that
/// others wait for; putting it in its place takes no time.
class StagedFile {
public:
    /// For content that comes piece by piece.
    explicit StagedFile(const std::filesystem::path& path, Flush flush = Flush::now);
    void add(std::string_view piece);

    /// The content is the pieces, one after another.
    StagedFile(const std::filesystem::path& path, std::span<const std::string_view> pieces,
        Flush flush = Flush::now);
    ~StagedFile();
    StagedFile(const StagedFile&) = delete;
    StagedFile& operator=(const StagedFile&) = delete;

    /// Replaces the file.
    FileIdentity commit();

private:
    void flush_content();

    Flush flush_;
    bool is_flushed_ = false;
    std::filesystem::path path_;
    std::filesystem::path temporary_; // empty once it is in its place
    int file_;
};
FileIdentity write_json_file(const std::filesystem::path& path, const Json& value);

/// Writes straight at the final name: for media whose name nobody knows yet. They have reached the disk
/// when this returns, before a record can name them.
void write_file(const std::filesystem::path& path, std::string_view bytes, unsigned mode = 0666);

/// A new name in the folder then survives a power cut. What was written counts even where this fails.
void sync_folder(const std::filesystem::path& folder);

/// With all missing parents.
void create_folders(const std::filesystem::path& path);

/// A new folder can be opened by its user only. One that exists stays as it is.
void create_private_folder(const std::filesystem::path& path);

/// A folder of data files whose path is checked once, when it is opened, and not for each file. A
/// missing folder is an empty one.
class DataFolder {
public:
    explicit DataFolder(const std::filesystem::path& path);

    /// The names of its entries, in the order of the file system, as valid UTF-8.
    const std::vector<std::string>& names() const& { return names_; }
    std::vector<std::string> names() && { return std::move(names_); }

    /// As read_json_guarded.
    Json read_json(const std::string& name) const;
    /// The text of a JSON file, for whoever wants to parse it later.
    std::string read_json_text(const std::string& name) const;

private:
    int open_file(const std::string& name) const;

    std::shared_ptr<void> folder_; // kept open
    std::vector<std::string> names_;
};
