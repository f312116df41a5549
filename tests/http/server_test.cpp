#include "http/server.h"

#include <atomic>
#include <latch>
#include <map>
#include <thread>

#include <arpa/inet.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "http/client.h"
#include "support/folder.h"
#include "support/local_server.h"

namespace {

using namespace std::chrono_literals;
using http::Request;
using testing::HasSubstr;

/// A client that sends its bytes as they are.
class Connection {
public:
    explicit Connection(const http::Server& server)
    {
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(server.port())};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const timeval limit{10, 0};
        ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        EXPECT_EQ(::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    ~Connection() { ::close(socket_); }

    void send(std::string_view bytes)
    {
        while (!bytes.empty()) {
            const ssize_t count = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            ASSERT_GT(count, 0);
            bytes.remove_prefix(count);
        }
    }
    void stop_sending() { ::shutdown(socket_, SHUT_WR); }

    /// Reads until the text was seen or the connection ends.
    std::string read_until(std::string_view end)
    {
        std::string text;
        for (char c; !text.ends_with(end) && ::recv(socket_, &c, 1, 0) == 1;) text += c;
        return text;
    }
    std::string read_all() { return read_until({"\0never", 6}); }

private:
    int socket_ = ::socket(AF_INET, SOCK_STREAM, 0);
};

TEST(Server, NextRequestBeginsAfterAnUnreadBody)
{
    support::LocalServer running([](Request& request) { return http::text(403, request.method()); });
    Connection client(running.server);
    const std::string body(3'000'000, 'x');
    client.send("POST / HTTP/1.1\r\nContent-Length: 3000000\r\n\r\n");
    EXPECT_THAT(client.read_until("POST"), HasSubstr("403")) << "the answer does not wait for the body";
    client.send(body);
    client.send("PUT / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n");
    EXPECT_THAT(client.read_until("PUT"), HasSubstr("403"));
    client.send("PATCH / HTTP/1.1\r\nConnection: close\r\n\r\n");
    EXPECT_THAT(client.read_all(), HasSubstr("PATCH"));
}

TEST(Server, TellsACutOffBodyFromAWholeOne)
{
    std::atomic<int> whole = 0, cut = 0;
    support::LocalServer running([&](Request& request) {
        request.set_route({}, 1 << 20);
        try {
            EXPECT_EQ(request.body(), "abc");
            ++whole;
        } catch (const http::Refusal& refusal) {
            EXPECT_EQ(refusal.status, 400);
            ++cut;
        }
        return http::text(200, "");
    });
    const std::pair<const char*, bool> bodies[] = {
        {"Content-Length: 3\r\n\r\nabc", true},
        {"Content-Length: 4\r\n\r\nabc", false},
        {"Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\n\r\n", true},
        {"Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n", false},
    };
    for (const auto& [bytes, is_whole] : bodies) {
        Connection client(running.server);
        client.send(std::string("POST / HTTP/1.1\r\nConnection: close\r\n") + bytes);
        if (!is_whole) client.stop_sending();
        client.read_all();
    }
    EXPECT_EQ(whole, 2);
    EXPECT_EQ(cut, 2);
}

TEST(Server, LongHandlersLeaveThreadsForShortOnes)
{
    constexpr int count = 200;
    std::latch all_running(count), release(1);
    support::LocalServer running([&](Request& request) {
        if (request.path() == "/long") {
            all_running.count_down();
            release.wait();
        }
        return http::text(200, "done");
    });
    std::vector<std::unique_ptr<Connection>> clients;
    for (int i = 0; i < count; ++i) {
        clients.push_back(std::make_unique<Connection>(running.server));
        clients.back()->send("GET /long HTTP/1.1\r\n\r\n");
    }
    all_running.wait();
    EXPECT_EQ(http::send({.url = running.url("/short"), .timeout = 5s}).body, "done");
    release.count_down();
    for (auto& client : clients) EXPECT_THAT(client->read_until("done"), HasSubstr("200 OK"));
}

TEST(Server, OnlyNewConnectionsMustSpeakSoon)
{
    support::LocalServer running([](Request& request) {
        request.set_route({}, 1 << 20);
        return http::text(200, request.body());
    });
    Connection slow(running.server), silent(running.server), half(running.server);
    slow.send("POST / HTTP/1.1\r\nConnection: close\r\nContent-Length: 3\r\n\r\na");
    half.send("GET / HT");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(silent.read_all(), "");
    half.read_all();
    std::this_thread::sleep_until(start + 6s);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 9s);
    slow.send("bc");
    EXPECT_THAT(slow.read_all(), HasSubstr("abc"));
}

TEST(Server, HandlerLearnsThatItsClientHasGone)
{
    std::latch started(1), noticed(1);
    support::LocalServer running([&](Request& request) {
        EXPECT_FALSE(request.client_gone());
        started.count_down();
        while (!request.client_gone()) std::this_thread::sleep_for(1ms);
        noticed.count_down();
        return http::text(200, std::string(10'000'000, 'x')); // must not end the program
    });
    {
        Connection client(running.server);
        client.send("GET / HTTP/1.1\r\n\r\n");
        started.wait();
    }
    noticed.wait();
}

TEST(Server, SendsPartsOfFilesAndOnlyTheHeadForHead)
{
    const TemporaryFolder folder;
    put_file(folder / "video", "0123456789");
    support::LocalServer running([&](Request&) {
        auto response = http::bytes(206, "video/mp4", http::FileSlice{folder / "video", 2, 5});
        response.headers.add("x-name", "山\r\nx: y");
        return response;
    });
    EXPECT_EQ(http::send({.url = running.url("/")}).body, "23456");

    const auto head = http::send({.method = "HEAD", .url = running.url("/")});
    EXPECT_EQ(head.status, 206);
    EXPECT_EQ(head.headers.get("content-length"), "5");
    EXPECT_EQ(head.headers.get("content-type"), "video/mp4");
    EXPECT_FALSE(head.headers.get("x-name")) << "a value that could break the head";
    EXPECT_EQ(head.body, "");
}

TEST(Server, SendsLargeBodiesWholeAndNeverTooLittle)
{
    const TemporaryFolder folder;
    std::string bytes;
    for (int i = 0; i < 2'000'000; ++i) bytes += std::to_string(i % 977);
    put_file(folder / "film", bytes);
    const http::FileSlice part{folder / "film", 1'000'001, 3'999'998};
    const http::FileSlice gone{folder / "gone", 0, 1}, cut_off{folder / "film", 0, bytes.size() + 1};
    const std::map<std::string, http::Body> bodies{{"/part", part}, {"/text", bytes},
        {"/shared", std::make_shared<const std::string>(bytes)}, {"/gone", gone}, {"/cut-off", cut_off}};
    support::LocalServer running(
        [&](Request& request) { return http::bytes(200, "video/mp4", bodies.at(request.path())); });
    const auto get = [&](const char* path) { return http::send({.url = running.url(path)}); };
    EXPECT_TRUE(get("/part").body == bytes.substr(part.offset, part.length));
    EXPECT_TRUE(get("/text").body == bytes);
    EXPECT_TRUE(get("/shared").body == bytes);
    EXPECT_EQ(get("/gone").status, 500);
    EXPECT_THROW(get("/cut-off"), std::exception) << "the connection ends before the promised length";
}

TEST(Server, ProgramsThatAreStartedInheritNoConnection)
{
    const auto is_at = [](auto get_name, int socket, std::uint16_t port) {
        sockaddr_in address{};
        socklen_t size = sizeof address;
        return get_name(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0
            && ntohs(address.sin_port) == port;
    };
    int inherited = 0, closed = 0;
    support::LocalServer running([&](Request&) {
        for (int socket = 3; socket < 1024; ++socket) {
            const std::uint16_t port = running.server.port();
            if (!is_at(::getsockname, socket, port) && !is_at(::getpeername, socket, port)) continue;
            ++(::fcntl(socket, F_GETFD) & FD_CLOEXEC ? closed : inherited);
        }
        return http::text(200, "");
    });
    http::send({.url = running.url("/")});
    EXPECT_EQ(closed, 3) << "the listener and both ends of the connection";
    EXPECT_EQ(inherited, 0);
}

TEST(Server, RefusesAPortInUse)
{
    const http::Server first(0);
    try {
        const http::Server second(first.port());
        FAIL();
    } catch (const InternalError& error) {
        EXPECT_EQ(error.full_text(), "端口已被占用");
    }
}

}
