#pragma once

#include <functional>
#include <string>
#include <thread>

#include "http/server.h"

namespace support {

/// A server in this process.
class LocalServer {
public:
    explicit LocalServer(std::function<http::Response(http::Request&)> answer)
        : thread_([this, answer = std::move(answer)] { server.serve(answer); })
    {
    }
    ~LocalServer()
    {
        server.stop();
        thread_.join();
    }

    std::string url(const std::string& path) const
    {
        return "http://127.0.0.1:" + std::to_string(server.port()) + path;
    }

    http::Server server{0};

private:
    std::thread thread_;
};

}
