#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "http/request.h"
#include "http/response.h"

namespace Poco::Net {
class ServerSocket;
}

namespace http {

/// The listener on 127.0.0.1. It listens from the moment it exists; connections wait until serve().
class Server {
public:
    /// Port 0: any free one. Throws InternalError with the operating system's text when the port
    /// cannot be had.
    explicit Server(std::uint16_t port);
    /// On a listener made elsewhere, such as one that speaks TLS.
    explicit Server(const Poco::Net::ServerSocket& listener);
    ~Server();

    std::uint16_t port() const;

    /// Answers every request on a thread of its connection, until the program ends. `answer` may read
    /// the body; what it leaves of it is discarded here.
    void serve(std::function<Response(Request&)> answer);

    /// Makes serve() return. For tests.
    void stop();

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}
