#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <thread>

#include "base/separate_files.h"

/// Keeps one window for each user: the first start holds a lock, every later one asks it to show its window.
/// The lock ends with the program, however it ends.
class SingleInstance {
public:
    /// Programs with another `id` do not count. Throws InternalError.
    explicit SingleInstance(const std::string& id);
    ~SingleInstance() { release(); }

    /// False: another start holds the lock.
    bool is_first() const { return lock_.has_value(); }

    /// For the first: calls `on_start` on a thread of its own for every later start, with the desktop's
    /// permission to take the focus, which may be empty.
    void listen(std::function<void(std::string activation)> on_start);
    /// For all others: asks the first to show its window. Nothing happens while that one starts or ends.
    void show_first(const std::string& activation) const;

    /// Lets another start be the first while this program is still ending.
    void release();

private:
    std::filesystem::path socket_path_;
    std::optional<SeparateFiles> lock_;
    std::optional<Descriptor> listener_;
    std::thread thread_;
};
