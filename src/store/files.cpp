#include "store/files.h"
#include "store/data_folder.h"

#include <algorithm>
#include <cerrno>

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"

namespace {

namespace fs = std::filesystem;

FileIdentity identity_of(const struct stat& status)
{
    return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size),
        status.st_ctim.tv_sec * 1'000'000'000 + status.st_ctim.tv_nsec};
}

FileIdentity identify(int descriptor)
{
    struct stat status;
    if (::fstat(descriptor, &status) != 0) throw_last_error();
    return identity_of(status);
}

/// Fills the buffer, except at the end of the file. Returns how much was read.
std::size_t read_some(int descriptor, char* target, std::size_t size)
{
    std::size_t filled = 0;
    while (filled < size) {
        const ssize_t count = ::read(descriptor, target + filled, size - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw_last_error();
        if (count == 0) break;
        filled += count;
    }
    return filled;
}

/// Puts the rest of the file at the end of `target`.
void append_all(int descriptor, std::uint64_t size, std::string& target)
{
    const std::size_t before = target.size();
    target.resize(before + size);
    target.resize(before + read_some(descriptor, target.data() + before, size));
}

/// As append_all, without a byte-order mark.
void append_text(int descriptor, std::uint64_t size, std::string& target)
{
    const std::size_t before = target.size();
    append_all(descriptor, size, target);
    if (std::string_view(target).substr(before).starts_with("\xEF\xBB\xBF")) target.erase(before, 3);
}

TextFile read_text(const Descriptor& file)
{
    TextFile content;
    content.identity = identify(file);
    append_text(file, content.identity.size, content.text);
    return content;
}

JsonFile read_json(const Descriptor& file)
{
    JsonFile content{read_text(file), {}};
    try {
        content.value = parse_json(content.text);
    } catch (const InternalError& error) {
        throw InternalError("本机数据文件损坏，已停止读取", error);
    }
    return content;
}

bool is_plain_name(std::string_view name)
{
    return name.find_first_of(std::string_view(":\0", 2)) == std::string_view::npos && !name.ends_with('.')
        && !name.ends_with(' ');
}

/// Opens what lies at a path without links, in one step. Negative also for what needs a closer look.
int open_plain(const fs::path& path, int flags)
{
    errno = EINVAL;
    if (path.native().find("..") != std::string::npos) return -1;
    open_how how{};
    how.flags = flags | O_CLOEXEC;
    how.resolve = RESOLVE_NO_SYMLINKS;
    return static_cast<int>(::syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how));
}

/// Checks the path, then opens the file.
Descriptor open_data_file(const fs::path& path)
{
    const int file = open_plain(path, O_RDONLY);
    if (file >= 0) return Descriptor(file);
    check_data_path(path);
    return Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
}

}

void check_data_path(const fs::path& path)
{
    const int plain = open_plain(path, O_PATH);
    if (plain >= 0) ::close(plain);
    if (plain >= 0 || errno == ENOENT) return;

    fs::path part;
    for (const fs::path& name : path) {
        if (name == "..") throw InternalError("数据路径不能包含上级目录");
        part /= name;
        struct stat status;
        if (::lstat(part.c_str(), &status) == 0) {
            if (S_ISLNK(status.st_mode)) throw InternalError("数据路径不能包含链接：" + part.string());
        } else if (errno != ENOENT) {
            throw_last_error();
        }
    }
}

fs::path resolve_below(const fs::path& root, std::string_view relative)
{
    if (!root.is_absolute()) throw InternalError("数据根目录必须为绝对路径");
    if (relative.empty()) throw InternalError("数据路径为空");
    fs::path path = root;
    std::string names(relative);
    for (char& c : names) {
        if (c == '\\') c = '/';
    }
    if (names.front() == '/') throw InternalError("数据路径无效");
    for (const std::string_view name : split(names, '/')) {
        if (name.empty()) continue; // a doubled separator
        if (!is_plain_name(name)) throw InternalError("数据路径无效");
        path /= name;
    }
    check_data_path(path);
    return path;
}

std::optional<FileIdentity> identify_file(const fs::path& path)
{
    struct stat status;
    if (::stat(path.c_str(), &status) == 0) return identity_of(status);
    if (errno == ENOENT) return std::nullopt;
    throw_last_error();
}

std::string read_file(const fs::path& path, std::uint64_t max_bytes)
{
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    std::string bytes;
    append_all(file, std::min(identify(file).size, max_bytes), bytes);
    return bytes;
}

FileIdentity read_file_pieces(const fs::path& path, const std::function<void(std::string_view)>& take)
{
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    const FileIdentity identity = identify(file);
    std::string piece(256 * 1024, '\0');
    while (const std::size_t size = read_some(file, piece.data(), piece.size())) {
        take(std::string_view(piece).substr(0, size));
    }
    return identity;
}

Json read_json_guarded(const fs::path& path, FileIdentity* identity)
{
    JsonFile file = read_json_file(path);
    if (identity) *identity = file.identity;
    return std::move(file.value);
}

std::optional<Json> read_json_if_there(const fs::path& path)
{
    try {
        return read_json_guarded(path);
    } catch (const InternalError& error) {
        if (is_not_found_error(error)) return std::nullopt;
        throw;
    }
}

TextFile read_text_file(const fs::path& path)
{
    return read_text(open_data_file(path));
}

JsonFile read_json_file(const fs::path& path)
{
    return read_json(open_data_file(path));
}

void append_json_text(const fs::path& path, std::string& answer)
{
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    append_text(file, identify(file).size, answer);
}

FileIdentity write_file_atomically(const fs::path& path, std::string_view bytes)
{
    return StagedFile(path, {&bytes, 1}).commit();
}

StagedFile::StagedFile(const fs::path& path, Flush flush)
    : flush_(flush)
    , path_(path)
{
    check_data_path(path);
    if (!path.has_filename()) throw InternalError("数据文件没有目录");
    const fs::path folder = path.parent_path();
    create_folders(folder);
    check_data_path(path);
    temporary_ = folder / ("." + path.filename().native() + "." + new_uuid() + ".tmp");
    file_ = ::open(temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file_ < 0) throw_last_error();
}

StagedFile::StagedFile(const fs::path& path, std::span<const std::string_view> pieces, Flush flush)
    : StagedFile(path, flush)
{
    for (const std::string_view piece : pieces) add(piece);
    flush_content();
}

void StagedFile::add(std::string_view piece)
{
    write_all(file_, piece);
    is_flushed_ = false;
}

void StagedFile::flush_content()
{
    if (flush_ == Flush::now && ::fsync(file_) != 0) throw_last_error();
    is_flushed_ = true;
}

StagedFile::~StagedFile()
{
    ::close(file_);
    if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

FileIdentity StagedFile::commit()
{
    if (!is_flushed_) flush_content();
    check_data_path(path_);
    // What replaces a file reaches the disk at once on many systems. What takes a free name does not.
    if (flush_ == Flush::later && ::unlink(path_.c_str()) != 0 && errno != ENOENT) throw_last_error();
    if (::rename(temporary_.c_str(), path_.c_str()) != 0) throw_last_error();
    temporary_.clear();
    if (flush_ == Flush::now) sync_folder(path_.parent_path());
    // Asked only now, since the rename counts as a change. The open file is surely the one written here.
    return identify(file_);
}

FileIdentity write_json_file(const fs::path& path, const Json& value)
{
    return write_file_atomically(path, json_value_to_string(value));
}

void write_file(const fs::path& path, std::string_view bytes, unsigned mode)
{
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode));
    write_all(file, bytes);
    if (::fsync(file) != 0) throw_last_error();
}

void sync_folder(const fs::path& folder)
{
    const int descriptor = ::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return;
    ::fsync(descriptor);
    ::close(descriptor);
}

void create_folders(const fs::path& path)
{
    std::error_code failure;
    if (!path.empty()) fs::create_directories(path, failure);
    if (failure) throw InternalError(failure);
}

void create_private_folder(const fs::path& path)
{
    create_folders(path.parent_path());
    if (::mkdir(path.c_str(), 0700) == 0 || fs::is_directory(path)) return;
    throw_last_error();
}

DataFolder::DataFolder(const fs::path& path)
{
    check_data_path(path);
    DIR* const folder = ::opendir(path.c_str());
    if (!folder && errno == ENOENT) return;
    if (!folder) throw_last_error();
    folder_ = {folder, ::closedir};
    for (;;) {
        errno = 0;
        const dirent* const entry = ::readdir(folder);
        if (!entry && errno != 0) throw_last_error();
        if (!entry) break;
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") names_.push_back(make_valid_utf8(std::string(name)));
    }
}

Json DataFolder::read_json(const std::string& name) const
{
    return ::read_json(Descriptor(open_file(name))).value;
}

std::string DataFolder::read_json_text(const std::string& name) const
{
    const Descriptor file(open_file(name));
    std::string text;
    append_text(file, identify(file).size, text);
    return text;
}

int DataFolder::open_file(const std::string& name) const
{
    const int folder = ::dirfd(static_cast<DIR*>(folder_.get()));
    const int file = ::openat(folder, name.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
    if (file < 0 && errno == ELOOP) throw InternalError("数据路径不能包含链接：" + name);
    return file;
}
