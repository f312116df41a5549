#pragma once

#include <fstream>
#include <string>

#include <gtest/gtest.h>
#include <sys/mount.h>

#include "support/folder.h"

namespace support {

/// A disk of its own; nothing where this user may not have one.
class SmallDisk {
public:
    explicit SmallDisk(int megabytes)
        : is_there(::mount("tmpfs", folder.path().c_str(), "tmpfs", 0,
                       ("size=" + std::to_string(megabytes) + "m").c_str())
              == 0)
    {
    }
    ~SmallDisk()
    {
        if (is_there) ::umount2(folder.path().c_str(), MNT_DETACH);
    }

    void fill() const
    {
        for (const std::size_t size : {std::size_t(1) << 20, std::size_t(4096)}) {
            std::ofstream file(filler(), std::ios::binary | std::ios::app);
            const std::string piece(size, 'x');
            while (file.write(piece.data(), std::streamsize(size)).flush()) { }
        }
    }

    void make_room() const { std::filesystem::remove(filler()); }

    void forbid_writing() const
    {
        ASSERT_EQ(::mount("", folder.path().c_str(), "", MS_REMOUNT | MS_RDONLY, ""), 0);
    }

    void forbid_programs() const
    {
        ASSERT_EQ(::mount("", folder.path().c_str(), "", MS_REMOUNT | MS_NOEXEC, ""), 0);
    }

    TemporaryFolder folder;
    const bool is_there;

private:
    std::filesystem::path filler() const { return folder / "filler"; }
};

/// Puts a folder on a share that can go away, which leaves an empty folder in its place, and come back.
class Share {
public:
    explicit Share(std::filesystem::path place)
        : place_(std::move(place))
        , content_(place_.native() + ".share")
    {
        std::filesystem::create_directories(place_);
        std::filesystem::rename(place_, content_);
        std::filesystem::create_directory(place_);
        is_there = mount();
        if (is_there) return;
        std::filesystem::remove(place_);
        std::filesystem::rename(content_, place_);
    }
    ~Share()
    {
        if (is_there) ::umount2(place_.c_str(), MNT_DETACH);
    }
    Share(const Share&) = delete;

    void go_away()
    {
        ASSERT_EQ(::umount2(place_.c_str(), MNT_DETACH), 0);
        is_there = false;
    }
    void come_back()
    {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(place_))
            ADD_FAILURE() << "written in the place of the share: " << entry.path();
        ASSERT_TRUE(is_there = mount());
    }

    /// False at the beginning where this user cannot mount anything.
    bool is_there;

private:
    bool mount() const { return ::mount(content_.c_str(), place_.c_str(), nullptr, MS_BIND, nullptr) == 0; }

    std::filesystem::path place_;
    std::filesystem::path content_;
};

}
