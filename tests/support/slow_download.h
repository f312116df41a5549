#pragma once

#include <string>
#include <string_view>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace support {

/// One file on a server that sends it as slowly as the test wants.
class SlowDownload {
public:
    explicit SlowDownload(std::size_t size)
        : size_(size)
    {
        sockaddr_in address{.sin_family = AF_INET};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        ::bind(listener_, reinterpret_cast<sockaddr*>(&address), length);
        ::listen(listener_, 1);
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/file";
    }
    ~SlowDownload()
    {
        ::close(listener_);
        if (client_ >= 0) ::close(client_);
    }
    SlowDownload(const SlowDownload&) = delete;

    /// Sends the next bytes. The first call waits until somebody asks for the file.
    void send(std::string_view bytes)
    {
        if (client_ < 0) {
            client_ = ::accept(listener_, nullptr, nullptr);
            char request[4096];
            ::recv(client_, request, sizeof request, 0);
            write("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(size_) + "\r\n\r\n");
        }
        write(bytes);
    }

    std::string url;

private:
    void write(std::string_view bytes) { ::send(client_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

    std::size_t size_;
    int listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int client_ = -1;
};

}
