#include "base/separate_files.h"

#include <algorithm>

#include <fcntl.h>
#include <sys/file.h>

#include <gtest/gtest.h>

#include "support/folder.h"

namespace {

namespace fs = std::filesystem;

/// Whether the threads that share their files have it open.
bool is_open(const fs::path& path)
{
    return std::ranges::any_of(fs::directory_iterator("/proc/self/fd"), [&](const auto& entry) {
        std::error_code ignored;
        return fs::read_symlink(entry, ignored) == path;
    });
}

TEST(SeparateFiles, StayLockedButAreOpenNowhereElse)
{
    const TemporaryFolder folder;
    const fs::path path = folder / "file";
    const auto lock = [&] {
        std::vector<Descriptor> files;
        files.emplace_back(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        if (::flock(files.front(), LOCK_EX | LOCK_NB) != 0) throw_last_error();
        return files;
    };
    {
        const SeparateFiles files(lock);
        EXPECT_FALSE(is_open(path));
        EXPECT_ANY_THROW(lock());
    }
    EXPECT_NO_THROW(lock());
}

}
