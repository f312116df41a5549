#pragma once

#include <functional>
#include <string>
#include <thread>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace support {

/// Listens on a free port and talks to one client after another, for what no proper server would do.
class Listener {
public:
    explicit Listener(std::function<void(int client)> talk)
    {
        sockaddr_in address{.sin_family = AF_INET};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(socket_, 8);
        ::getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        thread_ = std::thread([this, talk = std::move(talk)] {
            for (int client; (client = ::accept(socket_, nullptr, nullptr)) >= 0; ::close(client))
                talk(client);
        });
    }
    ~Listener()
    {
        ::shutdown(socket_, SHUT_RDWR);
        thread_.join();
        ::close(socket_);
    }
    Listener(const Listener&) = delete;

    static void answer(int client, std::string_view body)
    {
        const std::string text
            = "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n";
        ::send(client, text.data(), text.size(), MSG_NOSIGNAL | MSG_MORE);
        ::send(client, body.data(), body.size(), MSG_NOSIGNAL);
    }

    std::string url;

private:
    int socket_ = ::socket(AF_INET, SOCK_STREAM, 0);
    std::thread thread_;
};

}
