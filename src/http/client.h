#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "http/headers.h"

namespace http {

/// One field of an outgoing multipart form. Files share their bytes, they are not copied.
struct FormField {
    std::string name;
    std::variant<std::string, std::shared_ptr<const std::string>> content;
    std::optional<std::string> file_name;
    std::optional<std::string> content_type;
};

/// A body that is made while it is sent: `read` fills the target and says how much it wrote, from the
/// beginning to the end. It can be read once, so no redirect is followed.
struct StreamedBody {
    std::uint64_t size = 0;
    std::function<std::size_t(char* target, std::size_t size)> read;
};

/// A shared text as a body, read where it lies.
StreamedBody stream_text(std::shared_ptr<const std::string> text);

struct Call {
    std::string method = "GET";
    std::string url;
    Headers headers;
    std::variant<std::monostate, std::string, std::vector<FormField>, StreamedBody> body;

    std::chrono::milliseconds connect_timeout{20'000};
    std::chrono::milliseconds timeout{600'000}; // until the whole answer is there
    std::chrono::seconds silence{0}; // the longest time without a byte; 0: any

    /// An order that costs money: a connection of its own, so that libcurl never sends it twice, no
    /// redirects, and no waiting for "100 Continue".
    bool paid = false;
    /// Redirects are followed within http and https; authentication headers stay with the first host.
    bool follow_redirects = true;

    std::uint64_t max_bytes = UINT64_MAX; // a longer answer fails with Failure::too_large
    /// Gets the body piece by piece instead of Answer::body; false ends the call.
    std::function<bool(std::string_view piece)> on_data;
    /// Called when the head of the answer is there: status and headers.
    std::function<void(int status, const Headers& headers)> on_head;
    /// Asked about once a second; true ends the call with Failure::cancelled.
    std::function<bool()> cancelled;
    /// "file:" addresses are refused unless this is set. A file that is there answers with status 200.
    bool allow_file = false;
};

struct Answer {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url; // after redirects
    std::chrono::seconds silence{0}; // before its first byte; known where the call has a limit for it
};

/// A call without a complete answer.
class CallError : public InternalError {
public:
    enum class Failure {
        bad_request, // nothing was sent: the address or a header cannot be used
        unreachable, // nothing was sent: no connection came about in time
        timeout,
        broken_off,
        too_large,
        cancelled,
    };

    /// `log` is what the library says.
    CallError(Failure failure, bool head_arrived, std::string log);

    Failure failure;
    bool head_arrived; // the answer broke off after its headers
    bool timed_out = false; // a time limit ended the call, be it that for connecting
    Answer arrived; // as far as it came
};

/// Sends a call and waits for the answer. Any HTTP status is an answer. Throws CallError. Idle
/// connections are reused, except for paid orders. May be called from many threads at once.
Answer send(Call call);

}
