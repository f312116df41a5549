// Plays the outside services for tests, for the page's tests and for trying the program without a key.
// Prints its port, then answers until it is ended.

#include <csignal>
#include <iostream>

#include "ai_services/protocols.h"
#include "ai_services/script.h"
#include "http/server.h"
#include "store/state.h"
#include "support/request.h"

int main()
{
    std::signal(SIGPIPE, SIG_IGN);
    AppState state;
    http::Router router;
    router.add(control_routes());
    router.add(protocol_routes());
    router.set_fallback([](AppState&, const http::Request& request) {
        return http::error(make_not_found_error("no service at " + request.path()));
    });

    http::Server server(0);
    std::cout << server.port() << std::endl;
    server.serve([&](http::Request& request) {
        if (request.path().starts_with("/control")) return router.handle(state, request);
        request.set_route({}, UINT64_MAX);
        const std::string body = request.body();
        state.shared<Script>().record(describe_request(request, body));
        if (const auto answer = state.shared<Script>().take(request.path())) return play(*answer);
        http::Request copy
            = support::make_request(request.method(), request.target(), request.headers(), body);
        return router.handle(state, copy);
    });
}
