// Plays the outside services for tests, for the page's tests and for trying the program without a key.
// Prints its port, then answers until it is ended. With "--https FOLDER" it also answers over HTTPS, on the
// port in its second line, with a certificate that it puts into that folder as certificate.pem.

#include <csignal>
#include <cstdlib>
#include <iostream>
#include <thread>

#include <Poco/Net/Context.h>
#include <Poco/Net/SecureServerSocket.h>

#include "ai_services/protocols.h"
#include "ai_services/script.h"
#include "http/server.h"
#include "store/state.h"
#include "support/request.h"

namespace {

namespace net = Poco::Net;

net::SecureServerSocket listen_securely(const std::string& folder)
{
    const std::string key = folder + "/key.pem", certificate = folder + "/certificate.pem";
    const std::string command
        = "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 30"
          " -subj /CN=127.0.0.1 -addext subjectAltName=IP:127.0.0.1 -keyout '"
        + key + "' -out '" + certificate + "' 2>/dev/null";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("cannot make a certificate");
    const net::Context::Ptr context
        = new net::Context(net::Context::TLS_SERVER_USE, key, certificate, "", net::Context::VERIFY_NONE);
    return net::SecureServerSocket(net::SocketAddress("127.0.0.1", 0), 64, context);
}

}

int main(int count, char** values)
{
    const std::vector<std::string> arguments(values, values + count);
    std::signal(SIGPIPE, SIG_IGN);
    AppState state;
    http::Router router;
    router.add(control_routes());
    router.add(protocol_routes());
    router.set_fallback([](AppState&, const http::Request& request) {
        return http::error(make_not_found_error("no service at " + request.path()));
    });
    const auto answer = [&](http::Request& request) {
        if (request.path().starts_with("/control")) return router.handle(state, request);
        request.set_route({}, UINT64_MAX);
        const std::string body = request.body();
        state.shared<Script>().record(describe_request(request, body));
        if (const auto queued = state.shared<Script>().take(request.path())) return play(*queued);
        http::Request copy
            = support::make_request(request.method(), request.target(), request.headers(), body);
        return router.handle(state, copy);
    };

    http::Server server(0);
    std::cout << server.port() << std::endl;
    std::thread secure_thread;
    if (arguments.size() == 3 && arguments[1] == "--https") {
        secure_thread
            = std::thread([&, secure = std::make_shared<http::Server>(listen_securely(arguments[2]))] {
                  std::cout << secure->port() << std::endl;
                  secure->serve(answer);
              });
    }
    server.serve(answer);
}
