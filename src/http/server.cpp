#include "http/server.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <optional>
#include <sstream>

#include <fcntl.h>
#include <poll.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <Poco/Net/HTTPRequestHandler.h>
#include <Poco/Net/HTTPRequestHandlerFactory.h>
#include <Poco/Net/HTTPServer.h>
#include <Poco/Net/HTTPServerRequestImpl.h>
#include <Poco/Net/NetException.h>
#include <Poco/ThreadPool.h>

#include "base/descriptor.h"

namespace http {

namespace net = Poco::Net;

namespace {

/// Every connection has a thread, and a generation holds its own for minutes.
constexpr int max_connections = 500;

/// How long a new connection may be silent, and one that has sent a request. So connections that say nothing
/// do not keep others out.
const Poco::Timespan first_patience(5, 0), patience(60, 0);

/// An unread body is read on and discarded up to here; after a longer one the connection is closed.
constexpr std::uint64_t max_discarded = 1u << 30;

/// Programs that are started later must not hold the port or a connection open.
void close_on_exec(const net::Socket& socket)
{
    ::fcntl(socket.impl()->sockfd(), F_SETFD, FD_CLOEXEC);
}

class ConnectionBody : public BodySource {
public:
    explicit ConnectionBody(net::HTTPServerRequestImpl& request)
        : request_(request)
    {
        if (request.getChunkedTransferEncoding()) return;
        // Without a length there is no body, though Poco would read until the connection closes.
        const std::int64_t length = request.hasContentLength() ? request.getContentLength64() : 0;
        if (length < 0) throw net::MessageException("negative Content-Length");
        length_ = left_ = length;
    }

    std::size_t read(char* target, std::size_t size) override
    {
        if (length_) size = std::min<std::uint64_t>(size, left_);
        if (size == 0 || ended_) return 0;
        request_.stream().read(target, static_cast<std::streamsize>(size));
        const auto count = static_cast<std::size_t>(request_.stream().gcount());
        left_ -= count;
        ended_ = count < size;
        // A connection that breaks off looks to Poco like the end of the body.
        if (ended_ && (length_ || client_gone())) throw Refusal{400, "The request body breaks off"};
        return count;
    }

    std::optional<std::uint64_t> length() const override { return length_; }

    bool client_gone() const override
    {
        pollfd socket{request_.socket().impl()->sockfd(), POLLRDHUP, 0};
        return ::poll(&socket, 1, 0) > 0;
    }

    /// False when the connection cannot be used again.
    bool discard_rest()
    {
        char piece[16 * 1024];
        std::uint64_t discarded = 0;
        try {
            while (const std::size_t count = read(piece, sizeof piece)) {
                discarded += count;
                if (discarded > max_discarded) return false;
            }
            return true;
        } catch (const Refusal&) {
            return false;
        }
    }

private:
    net::HTTPServerRequestImpl& request_;
    std::optional<std::uint64_t> length_; // nothing for a chunked body
    std::uint64_t left_ = 0;
    bool ended_ = false;
};

void send_all(net::StreamSocket& socket, std::string_view bytes, int flags = 0)
{
    constexpr std::size_t max_at_once = 1u << 30;
    while (!bytes.empty()) {
        const std::size_t size = std::min(bytes.size(), max_at_once);
        bytes.remove_prefix(socket.sendBytes(bytes.data(), static_cast<int>(size), flags));
    }
}

/// The next bytes of a file. Returns their number; 0 at its end.
std::size_t send_some(net::StreamSocket& socket, const Descriptor& file, off_t place, std::size_t most)
{
    if (!socket.secure()) {
        const ssize_t count = TEMP_FAILURE_RETRY(::sendfile(socket.impl()->sockfd(), file, &place, most));
        if (count < 0) throw_last_error();
        return count;
    }
    char piece[64 * 1024]; // TLS has to see them
    const ssize_t count = TEMP_FAILURE_RETRY(::pread(file, piece, std::min(most, sizeof piece), place));
    if (count < 0) throw_last_error();
    send_all(socket, {piece, static_cast<std::size_t>(count)});
    return count;
}

void send_file(net::StreamSocket& socket, const Descriptor& file, const FileSlice& slice)
{
    for (std::uint64_t sent = 0; sent < slice.length;) {
        const std::size_t count
            = send_some(socket, file, static_cast<off_t>(slice.offset + sent), slice.length - sent);
        // No exception of Poco's: those get an answer, and this one has begun.
        if (count == 0) throw InternalError("the file became shorter");
        sent += count;
    }
}

Descriptor open_body(const FileSlice& slice)
{
    const int file = ::open(slice.path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) throw Poco::OpenFileException(slice.path); // answered with status 500
    return Descriptor(file);
}

/// Past Poco's stream, which cuts everything into pieces of 4 kB.
void send(const Response& answer, bool head_only, net::HTTPServerResponse& response, net::StreamSocket socket)
{
    const auto* const slice = std::get_if<FileSlice>(&answer.body);
    std::optional<Descriptor> file;
    if (slice) file.emplace(open_body(*slice));

    response.setStatusAndReason(static_cast<net::HTTPResponse::HTTPStatus>(answer.status));
    for (const auto& [name, value] : answer.headers) {
        if (is_header_text(value)) response.add(name, value);
    }
    const std::uint64_t size = body_size(answer.body);
    if (answer.status != 204 && answer.status != 304)
        response.setContentLength64(static_cast<std::int64_t>(size));
    std::ostringstream head;
    response.write(head);

    const bool has_body = size > 0 && !head_only;
    send_all(socket, head.str(), has_body ? MSG_MORE : 0);
    if (!has_body) return;
    if (slice) {
        send_file(socket, *file, *slice);
    } else if (const auto* const shared = std::get_if<std::shared_ptr<const std::string>>(&answer.body)) {
        send_all(socket, **shared);
    } else {
        send_all(socket, std::get<std::string>(answer.body));
    }
}

using Answer = std::function<Response(Request&)>;

class RequestHandler : public net::HTTPRequestHandler {
public:
    explicit RequestHandler(const Answer& answer)
        : answer_(answer)
    {
    }

    void handleRequest(net::HTTPServerRequest& incoming, net::HTTPServerResponse& response) override
    {
        auto& connection = static_cast<net::HTTPServerRequestImpl&>(incoming);
        connection.socket().setReceiveTimeout(patience);
        const auto body = std::make_shared<ConnectionBody>(connection);
        Headers headers;
        for (const auto& [name, value] : incoming) headers.add(name, value);
        Request request(incoming.getMethod(), incoming.getURI(), std::move(headers), body);

        const Response answer = answer_(request);
        send(answer, request.method() == "HEAD", response, connection.socket());
        // Else the next request would begin in the middle of this body, or the client, still sending,
        // would see a reset in place of the answer.
        if (!body->discard_rest()) response.setKeepAlive(false);
    }

private:
    const Answer& answer_;
};

class HandlerFactory : public net::HTTPRequestHandlerFactory {
public:
    explicit HandlerFactory(Answer answer)
        : answer_(std::move(answer))
    {
    }

    net::HTTPRequestHandler* createRequestHandler(const net::HTTPServerRequest&) override
    {
        return new RequestHandler(answer_);
    }

private:
    Answer answer_;
};

class ConnectionFilter : public net::TCPServerConnectionFilter {
public:
    bool accept(const net::StreamSocket& socket) override
    {
        close_on_exec(socket);
        return true;
    }
};

net::ServerSocket listen(std::uint16_t port)
{
    try {
        net::ServerSocket listener;
        // With port reuse a second program could take the same port.
        listener.bind(net::SocketAddress("127.0.0.1", port), true, false);
        listener.listen(256);
        return listener;
    } catch (const Poco::Exception& error) {
        throw InternalError(std::error_code(error.code(), std::generic_category()));
    }
}

}

struct Server::Parts {
    net::ServerSocket listener;
    std::atomic<bool> stopped{false};
};

Server::Server(std::uint16_t port)
    : Server(listen(port))
{
}

Server::Server(const net::ServerSocket& listener)
    : parts_(new Parts{listener})
{
    close_on_exec(listener);
}

Server::~Server() = default;

std::uint16_t Server::port() const
{
    return parts_->listener.address().port();
}

void Server::serve(Answer answer)
{
    net::HTTPServerParams::Ptr settings = new net::HTTPServerParams;
    settings->setMaxQueued(max_connections);
    settings->setTimeout(first_patience);
    settings->setKeepAliveTimeout(patience);

    Poco::ThreadPool threads(2, max_connections, 60);
    net::HTTPServer server(new HandlerFactory(std::move(answer)), threads, parts_->listener, settings);
    server.setConnectionFilter(new ConnectionFilter);
    server.start();
    parts_->stopped.wait(false);
    server.stopAll(true);
}

void Server::stop()
{
    parts_->stopped = true;
    parts_->stopped.notify_all();
}

}
