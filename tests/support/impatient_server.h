#pragma once

#include <atomic>

#include "support/listener.h"

namespace support {

/// Answers the first request of each connection and closes at the second one without a word, as servers do
/// whose patience with an idle connection ends at the wrong moment.
class ImpatientServer {
public:
    const std::string& url() const { return listener_.url; }

    std::atomic<int> orders = 0;

private:
    bool take_request(int client)
    {
        const timeval patience{0, 200'000};
        ::setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        char request[4096];
        const ssize_t size = ::recv(client, request, sizeof request, 0);
        if (size > 0 && std::string_view(request, size).starts_with("POST")) ++orders;
        return size > 0;
    }

    Listener listener_{[this](int client) {
        if (!take_request(client)) return;
        Listener::answer(client, "{}");
        take_request(client);
    }};
};

}
