#include "desktop/instance.h"

#include <cstring>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "base/error.h"

namespace {

namespace fs = std::filesystem;

/// A folder that only this user can open, emptied when the machine starts again.
fs::path runtime_folder()
{
    const char* const given = std::getenv("XDG_RUNTIME_DIR");
    if (given && fs::path(given).is_absolute() && ::access(given, W_OK) == 0) return given;

    const std::string folder = "/tmp/lumetra-" + std::to_string(::getuid());
    ::mkdir(folder.c_str(), 0700);
    struct stat found{};
    if (::lstat(folder.c_str(), &found) != 0) throw_last_error();
    // Somebody else's folder, or a link to one, would let them see or stop our messages.
    const bool is_ours = S_ISDIR(found.st_mode) && found.st_uid == ::getuid() && (found.st_mode & 077) == 0;
    if (!is_ours) throw InternalError(folder + " belongs to another user");
    return folder;
}

sockaddr_un socket_address(const fs::path& path)
{
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.native().size() >= sizeof address.sun_path) {
        throw InternalError(std::make_error_code(std::errc::filename_too_long));
    }
    std::strcpy(address.sun_path, path.c_str());
    return address;
}

Descriptor open_socket()
{
    return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
}

/// All that the other side sends until it closes. It is small, and a silent sender is given up.
std::string read_message(const Descriptor& connection)
{
    const timeval patience{.tv_sec = 1, .tv_usec = 0};
    ::setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    std::string message(1024, '\0');
    const ssize_t size = ::recv(connection, message.data(), message.size(), MSG_WAITALL);
    message.resize(std::max<ssize_t>(size, 0));
    return message;
}

}

SingleInstance::SingleInstance(const std::string& id)
{
    const fs::path folder = runtime_folder();
    socket_path_ = folder / (id + ".socket");
    bool is_free = false;
    SeparateFiles lock([&] {
        std::vector<Descriptor> files;
        files.emplace_back(::open((folder / (id + ".lock")).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        is_free = ::flock(files.front(), LOCK_EX | LOCK_NB) == 0;
        if (!is_free && errno != EWOULDBLOCK) throw_last_error();
        return files;
    });
    if (is_free) lock_.emplace(std::move(lock));
}

void SingleInstance::listen(std::function<void(std::string activation)> on_start)
{
    const sockaddr_un address = socket_address(socket_path_);
    ::unlink(socket_path_.c_str()); // left by a program that was killed
    listener_.emplace(open_socket());
    const auto* const plain = reinterpret_cast<const sockaddr*>(&address);
    if (::bind(*listener_, plain, sizeof address) != 0 || ::listen(*listener_, 8) != 0) throw_last_error();
    thread_ = std::thread([this, on_start = std::move(on_start)] {
        while (true) {
            const int number = ::accept4(*listener_, nullptr, nullptr, SOCK_CLOEXEC);
            if (number < 0 && errno == EINVAL) return; // shut down by release()
            if (number >= 0)
                on_start(read_message(Descriptor(number)));
            else
                std::this_thread::sleep_for(std::chrono::milliseconds(100)); // no descriptor is free
        }
    });
}

void SingleInstance::show_first(const std::string& activation) const
{
    const sockaddr_un address = socket_address(socket_path_);
    const Descriptor connection = open_socket();
    if (::connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return;
    ::send(connection, activation.data(), activation.size(), MSG_NOSIGNAL);
}

void SingleInstance::release()
{
    if (listener_) {
        ::shutdown(*listener_, SHUT_RDWR);
        thread_.join();
        ::unlink(socket_path_.c_str());
        listener_.reset();
    }
    lock_.reset();
}
