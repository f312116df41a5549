#pragma once

#include <functional>

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// Whether the request names the session token: in its header, or in its query when it only reads.
bool carries_session_token(const AppState& state, const http::Request& request);

/// Lets only the program's own page through: host, origin, fetch site and session token must fit, else
/// the answer is 403 and `next` does not run. The session cookie is enough for what a browser loads by
/// itself: the page's files and media. Counts the request in AppState::active_requests while
/// `next` works, and adds the session cookie and the security headers to its answer.
http::Response guard_local_request(
    AppState& state, http::Request& request, const std::function<http::Response(http::Request&)>& next);

/// Counts as a request under way for as long as it lives, so that the program does not end meanwhile.
class ActiveRequest {
public:
    explicit ActiveRequest(AppState& state)
        : counter_(state.active_requests)
    {
        ++counter_;
    }
    ~ActiveRequest() { --counter_; }
    ActiveRequest(const ActiveRequest&) = delete;

private:
    std::atomic<std::uint64_t>& counter_;
};
