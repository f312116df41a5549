// Plays the outside services for tests, for the page's tests and for trying the program without a key:
//
//   ai_services FOLDER [PACE [PROFILE]]
//
// Prints its port and the port on which it answers over HTTPS, then answers until it is ended. The folder
// keeps its certificate (certificate.pem), its results and its ports for the next start;
// LUMETRA_PROVIDER_HOSTS is to name its file hosts.json. PACE is how many milliseconds the services take, 0
// for none. PROFILE is a profile of the program, not in use, that gets a connection to these services with
// models of every kind.

#include <csignal>
#include <cstdlib>
#include <iostream>
#include <thread>

#include <Poco/Net/Context.h>
#include <Poco/Net/SecureServerSocket.h>

#include "ai_services/file_store.h"
#include "ai_services/new_api/relay.h"
#include "ai_services/profile.h"
#include "ai_services/protocols.h"
#include "ai_services/rules.h"
#include "ai_services/script.h"
#include "http/server.h"
#include "store/files.h"
#include "store/state.h"
#include "support/request.h"

namespace {

namespace net = Poco::Net;

/// The port that the services had before, if it is still free: unfinished work remembers their address.
template <class Listen>
auto listen_again(const Json& ports, const char* name, const Listen& listen)
{
    try {
        return listen(std::uint16_t(ports.value(name, 0)));
    } catch (const std::exception&) {
        return listen(std::uint16_t(0));
    }
}

net::Context::Ptr make_certificate(const std::string& folder)
{
    const std::string key = folder + "/key.pem", certificate = folder + "/certificate.pem";
    const std::string command
        = "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 3650"
          " -subj /CN=127.0.0.1 -addext subjectAltName=IP:127.0.0.1,DNS:google.localhost,DNS:"
        + std::string(relay_host) + " -keyout '" + key + "' -out '" + certificate + "' 2>/dev/null";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("cannot make a certificate");
    return new net::Context(net::Context::TLS_SERVER_USE, key, certificate, "", net::Context::VERIFY_NONE);
}

}

int main(int count, char** values)
{
    const std::vector<std::string> arguments(values, values + count);
    if (count < 2) return 1;
    std::signal(SIGPIPE, SIG_IGN);
    AppState state;
    state.data_root = std::filesystem::absolute(arguments[1]);
    if (count > 2) state.shared<Pace>().value = std::chrono::milliseconds(std::stoi(arguments[2]));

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
        const Json description = describe_request(request, body);
        state.shared<Script>().record(description);
        const auto queued = state.shared<Script>().take(request.path());
        if (queued && !queued->value("isStrict", false)) return play(*queued);
        if (is_for_relay(description)) return answer_as_relay(state, description, request.headers(), body);
        if (auto refusal = refuse(description)) return std::move(*refusal);
        if (queued && has_rules(description)) return play(*queued);
        http::Request copy
            = support::make_request(request.method(), request.target(), request.headers(), body);
        return router.handle(state, copy);
    };

    const auto ports_file = state.data_root / "ports.json";
    Json ports = std::filesystem::exists(ports_file) ? read_json_guarded(ports_file) : Json::object();
    const net::Context::Ptr context = make_certificate(state.data_root);
    const auto server = listen_again(
        ports, "http", [](std::uint16_t port) { return std::make_unique<http::Server>(port); });
    const auto secure = listen_again(ports, "https", [&](std::uint16_t port) {
        const net::SocketAddress address("127.0.0.1", port);
        return std::make_unique<http::Server>(net::SecureServerSocket(address, 64, context));
    });
    ports = {{"http", server->port()}, {"https", secure->port()},
        {"files", serve_files(state, ports.value("files", 0))}};
    write_json_file(ports_file, ports);
    write_json_file(state.data_root / "hosts.json",
        {{"dashscopeStorage", "127.0.0.1"}, {"googleDomain", "google.localhost"}});
    if (count > 3) set_up_profile(arguments[3], "https://127.0.0.1:" + std::to_string(secure->port()));

    std::cout << server->port() << std::endl << secure->port() << std::endl;
    std::thread secure_thread([&] { secure->serve(answer); });
    server->serve(answer);
}
