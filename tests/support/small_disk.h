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
        std::ofstream file(filler(), std::ios::binary);
        const std::string piece(4096, 'x');
        while (file.write(piece.data(), std::streamsize(piece.size())).flush()) { }
    }

    void make_room() const { std::filesystem::remove(filler()); }

    void forbid_writing() const
    {
        ASSERT_EQ(::mount("", folder.path().c_str(), "", MS_REMOUNT | MS_RDONLY, ""), 0);
    }

    TemporaryFolder folder;
    const bool is_there;

private:
    std::filesystem::path filler() const { return folder / "filler"; }
};

}
