#include "library/folder.h"

#include <cerrno>
#include <ctime>
#include <tuple>

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/ids.h"
#include "library/failures.h"
#include "store/leftovers.h"

namespace {

namespace fs = std::filesystem;

/// Small enough to get through a slow line before anybody loses patience.
constexpr std::size_t piece_size = 256 * 1024;

constexpr std::time_t day = 24 * 60 * 60;

std::shared_ptr<const Descriptor> open_folder(int parent, const char* path, int flags)
{
    return std::make_shared<const Descriptor>(
        ::openat(parent, path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags));
}

/// False where the file system does not know the flag.
bool rename_with_flag(int folder, const std::string& from, const std::string& to, unsigned flag)
{
    if (::renameat2(folder, from.c_str(), folder, to.c_str(), flag) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS && errno != ENOTSUP) throw_last_error();
    return false;
}

}

SharedFolder::SharedFolder(const fs::path& path, std::shared_ptr<Progress> progress)
    : SharedFolder(open_folder(AT_FDCWD, path.c_str(), 0), std::move(progress))
{
}

SharedFolder SharedFolder::below(const char* name) const
{
    progress_->moved();
    return {open_folder(*folder_, name, O_NOFOLLOW), progress_};
}

void SharedFolder::create_folder(const char* name) const
{
    progress_->moved();
    if (::mkdirat(*folder_, name, 0777) != 0 && errno != EEXIST) throw_last_error();
    share(name);
}

void SharedFolder::share(const std::string& name) const
{
    progress_->moved();
    struct stat folder, entry;
    if (::fstat(*folder_, &folder) != 0 || ::fstatat(*folder_, name.c_str(), &entry, AT_SYMLINK_NOFOLLOW) != 0
        || entry.st_uid != ::geteuid()) {
        return;
    }
    const bool is_folder = S_ISDIR(entry.st_mode);
    // Another name of a file may lie outside of the library.
    if (!is_folder && (!S_ISREG(entry.st_mode) || entry.st_nlink > 1)) return;
    const mode_t rights = folder.st_mode & (is_folder ? 03777 : 0666);
    if (entry.st_gid != folder.st_gid) {
        std::ignore = ::fchownat(*folder_, name.c_str(), -1, folder.st_gid, AT_SYMLINK_NOFOLLOW);
    }
    if ((entry.st_mode & 07777) != rights) {
        std::ignore = ::fchmodat(*folder_, name.c_str(), rights, AT_SYMLINK_NOFOLLOW);
    }
}

std::vector<std::string> SharedFolder::names() const
{
    std::vector<std::string> names;
    std::error_code failure;
    for (fs::directory_iterator entry("/proc/self/fd/" + std::to_string(*folder_), failure), end;
        !failure && entry != end; entry.increment(failure)) {
        progress_->moved();
        names.push_back(entry->path().filename());
    }
    if (failure) throw InternalError(failure);
    return names;
}

std::optional<std::uint64_t> SharedFolder::size_of(const std::string& name) const
{
    progress_->moved();
    struct stat status;
    if (::fstatat(*folder_, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) return status.st_size;
    if (errno == ENOENT) return std::nullopt;
    throw_last_error();
}

Descriptor SharedFolder::open_file(const std::string& name) const
{
    progress_->moved();
    // A pipe would hold up whoever opens it otherwise.
    Descriptor file(::openat(*folder_, name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status;
    if (::fstat(file, &status) != 0) throw_last_error();
    if (!S_ISREG(status.st_mode)) throw damaged_resource();
    return file;
}

std::string SharedFolder::read(const std::string& name, std::uint64_t max_bytes) const
{
    const Descriptor file = open_file(name);
    std::string bytes;
    for (std::size_t size = 0;;) {
        bytes.resize(size + piece_size);
        const ssize_t count = ::read(file, bytes.data() + size, piece_size);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw_last_error();
        progress_->moved();
        size += count;
        if (size > max_bytes) throw damaged_resource();
        if (count > 0) continue;
        bytes.resize(size);
        return bytes;
    }
}

void SharedFolder::write(const std::string& name, std::string_view bytes) const
{
    write_and_place(name, bytes, [&](const std::string& written) { rename_over(written, name); });
}

void SharedFolder::replace(const std::string& name, std::string_view bytes) const
{
    write_and_place(name, bytes, [&](const std::string& written) {
        if (rename_with_flag(*folder_, written, name, RENAME_EXCHANGE)) {
            ::unlinkat(*folder_, written.c_str(), 0); // the old content
            return;
        }
        if (!size_of(name)) throw InternalError(std::make_error_code(std::errc::no_such_file_or_directory));
        rename_over(written, name);
    });
}

template <class Place>
void SharedFolder::write_and_place(const std::string& name, std::string_view bytes, const Place& place) const
{
    progress_->moved();
    const std::string written = "." + name + "." + new_uuid() + ".tmp";
    Descriptor file(::openat(*folder_, written.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    try {
        share(written);
        for (std::size_t begin = 0; begin < bytes.size(); begin += piece_size) {
            write_all(file, bytes.substr(begin, piece_size));
            // Else the system takes all of it at once, and then shows no sign of life while it sends it.
            if (::sync_file_range(file, begin, piece_size, SYNC_FILE_RANGE_WRITE_AND_WAIT) != 0) {
                throw_last_error();
            }
            progress_->moved();
        }
        if (::fsync(file) != 0) throw_last_error();
        file.close();
        progress_->moved();
        place(written);
    } catch (const InternalError&) {
        ::unlinkat(*folder_, written.c_str(), 0);
        throw;
    }
    ::fsync(*folder_); // for the new name; what is written counts even where this fails
}

void SharedFolder::rename(const std::string& from, const std::string& to) const
{
    progress_->moved();
    if (!rename_with_flag(*folder_, from, to, RENAME_NOREPLACE)) rename_over(from, to);
}

void SharedFolder::rename_over(const std::string& from, const std::string& to) const
{
    progress_->moved();
    if (::renameat(*folder_, from.c_str(), *folder_, to.c_str()) != 0) throw_last_error();
}

void SharedFolder::remove(const std::string& name) const
{
    progress_->moved();
    if (::unlinkat(*folder_, name.c_str(), 0) != 0) throw_last_error();
}

void SharedFolder::remove_leftovers() const
{
    const std::time_t newest = std::time(nullptr) - day;
    for (const std::string& name : names()) {
        struct stat status;
        if (!name.starts_with('.') || find_final_name(name).empty()
            || ::fstatat(*folder_, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
            continue;
        }
        if (S_ISREG(status.st_mode) && status.st_mtime < newest) ::unlinkat(*folder_, name.c_str(), 0);
    }
}
