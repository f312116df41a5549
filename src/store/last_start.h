#pragma once

#include <cstdint>
#include <filesystem>

/// Where the program last ran, in a small file beside storage.json: a profile that was moved finds its
/// folders again, and moved data is found without storage.json. A data folder whose disk is missing is not
/// taken for a new one, and the browser knows the port.
struct LastStart {
    std::filesystem::path base; // the application folder, where data and exports lie by default
    std::filesystem::path data_root;
    std::uint16_t port = 0;
    bool was_disk_root = false; // the data folder; note_start finds out by itself
};

/// True where a disk or a share is mounted. The folder looks empty while it is not.
bool is_disk_root(const std::filesystem::path& folder);

std::filesystem::path last_start_path(const std::filesystem::path& app_dir);

/// With empty members when nothing was noted yet, or nothing that can be read.
LastStart read_last_start(const std::filesystem::path& app_dir);

/// Only written when it has changed. The start goes on without it where the disk is full.
void note_start(const std::filesystem::path& app_dir, const LastStart& start);
