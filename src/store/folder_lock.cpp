#include "store/folder_lock.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <sys/file.h>

#include "base/error.h"

namespace {

using Clock = std::chrono::steady_clock;

/// False when another program has the lock until then.
bool wait_for_lock(int descriptor, Clock::time_point end)
{
    while (::flock(descriptor, LOCK_EX | LOCK_NB) != 0) {
        // Some network folders say EACCES for a lock of another computer.
        if (errno != EWOULDBLOCK && errno != EACCES && errno != EINTR) return true;
        if (Clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
}

std::vector<Descriptor> lock_folder(const std::filesystem::path& folder)
{
    std::vector<Descriptor> files;
    files.emplace_back(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Other computers see only locks of files.
    const int file
        = ::openat(files.front(), folder_lock_name, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file >= 0) files.emplace_back(file); // else the disk is full or takes nothing
    const auto end = Clock::now() + std::chrono::seconds(5);
    if (std::ranges::all_of(files, [&](int number) { return wait_for_lock(number, end); })) return files;
    throw InternalError(
        "另一个正在运行的程序正在使用此目录，请先退出它（也可能在另一台电脑上）：" + folder.string());
}

}

FolderLock::FolderLock(const std::filesystem::path& folder)
    : files_([&] { return lock_folder(folder); })
{
}
