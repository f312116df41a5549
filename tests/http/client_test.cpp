/*
 * Tests http::send against small servers on this machine that repeat, redirect, stall or break off
 * on purpose. They cover what a caller relies on: how often an order arrives, where its headers
 * go, which failure is reported and whether the head of the answer had arrived by then. Handlers
 * record what reached them in local variables, which are therefore declared before the servers
 * that use them. Two tests change environment variables and take them back at the end.
 */
#include "http/client.h"

#include <filesystem>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/folder.h"
#include "support/impatient_server.h"
#include "support/local_server.h"
#include "support/server.h"

namespace {

using namespace std::chrono_literals;
using Failure = http::CallError::Failure;

// Gives nothing if the call succeeds. Exceptions other than CallError pass through and fail the
// test.
std::optional<http::CallError> failure_of(http::Call call)
{
    try {
        http::send(std::move(call));
        return std::nullopt;
    } catch (const http::CallError& error) {
        return error;
    }
}

TEST(Client, NeverSendsAPaidOrderTwice)
{
    const auto order = [](const std::string& url, bool paid) {
        return http::Call{.method = "POST", .url = url, .body = "{}", .paid = paid};
    };
    {
        // First shows that this server does provoke a repetition: an order that is not marked as
        // paid arrives twice, though the caller sees one answer. Without this proof the count of 1
        // below would mean little. The second block takes a new server so that its count starts at
        // zero.
        support::ImpatientServer server;
        EXPECT_EQ(http::send({.url = server.url()}).body, "{}");
        EXPECT_EQ(http::send(order(server.url(), false)).body, "{}");
        EXPECT_EQ(server.orders, 2) << "the fault that paid orders avoid is gone";
    }
    support::ImpatientServer server;
    EXPECT_EQ(http::send({.url = server.url()}).body, "{}");
    EXPECT_EQ(http::send(order(server.url(), true)).body, "{}");
    EXPECT_EQ(server.orders, 1);
}

TEST(Client, TakesKeysToNoOtherServer)
{
    std::string arrived;
    support::LocalServer other([&](http::Request& request) {
        for (const auto& [name, value] : request.headers()) arrived += name + "=" + value + ";";
        return http::text(200, request.method());
    });
    support::LocalServer first([&](http::Request& request) {
        if (request.path() == "/here") return http::text(200, std::string(*request.headers().get("x-key")));
        // The path names the status to answer with, so "/307" gives 307. Only 308 leads back to
        // this server; the others lead to the second one.
        const int status = std::stoi(request.path().substr(1));
        return http::Response{status, {{"location", status == 308 ? "/here" : other.url("/there")}}, {}};
    });
    const auto call = [&](const std::string& path, bool paid = false) {
        return http::send({.method = "POST",
            .url = first.url(path),
            .headers = {{"X-Key", "secret"}, {"Authorization", "secret"}, {"Accept", "image/*"}},
            .body = "{}",
            .paid = paid});
    };
    // After a 302 the POST becomes a GET, while a 307 keeps the method.
    EXPECT_EQ(call("/302").body, "GET");
    EXPECT_EQ(call("/307").body, "POST");
    // Harmless headers have to follow the redirect. That also shows that the other server was
    // reached, so the missing keys are not just a missing call.
    EXPECT_THAT(arrived, testing::HasSubstr("Accept=image/*"));
    EXPECT_THAT(arrived, testing::Not(testing::HasSubstr("secret")));
    EXPECT_EQ(call("/308").body, "secret") << "the same server may have it again";

    // The calls above have left their headers here, which would hide whether the paid one arrived.
    arrived.clear();
    // For a paid order the redirect itself is the answer, and the caller gets its status.
    EXPECT_EQ(call("/307", true).status, 307);
    EXPECT_EQ(arrived, "") << "a paid order goes nowhere else";
}

TEST(Client, TellsHowACallFailed)
{
    const TemporaryFolder folder;
    put_file(folder / "short", "12345");
    support::LocalServer server([&](http::Request& request) -> http::Response {
        if (request.path() == "/slow") std::this_thread::sleep_for(300ms);
        // The file has 5 bytes but the answer promises 10, so the connection ends in the middle of
        // the body.
        if (request.path() == "/cut") return {200, {}, http::FileSlice{folder / "short", 0, 10}};
        return http::text(200, "0123456789");
    });
    std::string closed_port;
    {
        // Port 0 lets the system choose a free one. The server is gone at the end of the block,
        // and its port then refuses connections.
        const http::Server closed(0);
        closed_port = "http://127.0.0.1:" + std::to_string(closed.port());
    }
    // head_arrived tells whether the server had begun to answer. The failures before that point
    // have it false; those that come up in the body, such as 10 bytes against a limit of 9, have
    // it true.
    const struct {
        http::Call call;
        Failure failure;
        bool head_arrived;
    } cases[] = {
        {{.url = "no address"}, Failure::bad_request, false},
        {{.url = "file:///etc/hostname"}, Failure::bad_request, false},
        {{.url = server.url("/"), .headers = {{"x-key", "a\r\nb: c"}}}, Failure::bad_request, false},
        {{.url = closed_port}, Failure::unreachable, false},
        {{.url = server.url("/slow"), .timeout = 100ms}, Failure::timeout, false},
        {{.url = server.url("/cut")}, Failure::broken_off, true},
        {{.url = server.url("/"), .max_bytes = 9}, Failure::too_large, true},
        {{.url = server.url("/"), .on_data = [](auto) { return false; }}, Failure::cancelled, true},
        {{.url = server.url("/slow"), .cancelled = [] { return true; }}, Failure::cancelled, false},
    };
    for (const auto& c : cases) {
        const auto error = failure_of(c.call);
        ASSERT_TRUE(error) << c.call.url;
        EXPECT_EQ(error->failure, c.failure) << c.call.url << ": " << error->full_text();
        EXPECT_EQ(error->head_arrived, c.head_arrived) << c.call.url;
    }
    // A body of exactly max_bytes is still accepted.
    EXPECT_EQ(http::send({.url = server.url("/"), .max_bytes = 10}).body, "0123456789");
    // An exception from the caller's own function comes out as it is, not wrapped in a CallError.
    EXPECT_THROW(
        http::send({.url = server.url("/"), .on_data = [](auto) -> bool { throw std::logic_error("mine"); }}),
        std::logic_error);
}

TEST(Client, HandsOutTheBodyPieceByPiece)
{
    const TemporaryFolder folder;
    const std::string content(3'000'000, 'x');
    put_file(folder / "tool", content);
    support::LocalServer server([&](http::Request&) { return http::bytes(200, "video/mp4", content); });
    // A file address has to behave like a server, with status 200 and a content-length, but it
    // needs allow_file. In the test above it was refused without that.
    for (const std::string& url : {server.url("/"), "file://" + (folder / "tool").string()}) {
        std::string events;
        std::size_t size = 0;
        const auto answer = http::send({.url = url,
            .on_data =
                [&](std::string_view piece) {
                    // Noted only for the first piece, so the text stays the same for any number of
                    // pieces and still shows that the head came before the data.
                    if (size == 0) events += " data";
                    size += piece.size();
                    return true;
                },
            .on_head =
                [&](int status, const http::Headers& headers) {
                    events += std::to_string(status) + " "
                        + std::string(headers.get("content-length").value_or(""));
                },
            .allow_file = true});
        EXPECT_EQ(events, "200 3000000 data") << url;
        EXPECT_EQ(size, content.size());
        // The pieces went to on_data, so the answer carries no body of its own.
        EXPECT_EQ(answer.status, 200);
        EXPECT_EQ(answer.body, "");
    }
}

TEST(Client, EndsACallWhenNothingMovesButNotASlowOne)
{
    support::Listener slow([](int client) {
        constexpr std::string_view head = "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n";
        ::send(client, head.data(), head.size(), MSG_NOSIGNAL);
        // Three bytes with 1.3 seconds before each take 3.9 seconds. That is longer than the
        // silence of 2 seconds, but no single gap is, so the call must succeed.
        for (int i = 0; i < 3; ++i) {
            std::this_thread::sleep_for(1300ms);
            ::send(client, "1", 1, MSG_NOSIGNAL);
        }
    });
    support::Listener silent([](int client) {
        constexpr std::string_view head = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n";
        ::send(client, head.data(), head.size(), MSG_NOSIGNAL);
        char rest[4096];
        // Blocks until the client hangs up. The connection stays open without a further byte, so
        // only the limit on silence can end the call.
        while (::recv(client, rest, sizeof rest, 0) > 0) { }
    });
    std::size_t received = 0;
    const auto count = [&](std::string_view piece) {
        received += piece.size();
        return true;
    };
    http::send({.url = slow.url, .silence = 2s, .on_data = count});
    EXPECT_EQ(received, 3u);
    const auto failure = failure_of({.url = silent.url, .silence = 1s});
    ASSERT_TRUE(failure);
    EXPECT_TRUE(failure->timed_out && failure->head_arrived);
}

/// What a proxy was asked is no order yet.
TEST(Client, KnowsThatAProxyReachedNobody)
{
    // For an https address the client first asks the proxy for a tunnel. The 502 refuses that, so
    // the order itself is not sent and the failure has to be unreachable, not an answer with
    // status 502.
    support::Listener proxy([](int client) {
        char request[4096];
        ::recv(client, request, sizeof request, 0);
        constexpr std::string_view answer = "HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n";
        ::send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
    });
    ::setenv("https_proxy", proxy.url.c_str(), 1);
    // Names under .invalid are reserved and do not resolve, so nothing real can be reached even if
    // the proxy were passed by.
    const auto failure = failure_of({.method = "POST", .url = "https://service.invalid/", .paid = true});
    ::unsetenv("https_proxy");
    ASSERT_TRUE(failure);
    EXPECT_EQ(failure->failure, Failure::unreachable) << failure->full_text();
}

TEST(Client, TrustsTheCertificatesThatTheEnvironmentNames)
{
    const support::AiServices services;
    const std::string url = services.secure_origin() + "/control/requests";
    // Without the variable the certificate is unknown and the handshake fails, which counts as
    // unreachable. This shows that the success below is owed to the variable.
    const auto refused = failure_of({.url = url});
    ASSERT_TRUE(refused);
    EXPECT_EQ(refused->failure, Failure::unreachable) << refused->full_text();

    // The entry has the form NAME=value, and what follows the first "=" is the path. The name is
    // replaced by SSL_CERT_FILE, which the next call must take up in the running process.
    const std::string variable = services.secure_environment().at(0);
    ::setenv("SSL_CERT_FILE", variable.substr(variable.find('=') + 1).c_str(), 1);
    EXPECT_EQ(http::send({.url = url}).status, 200);
    ::unsetenv("SSL_CERT_FILE");
}

}
