#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "http/request.h"
#include "http/response.h"

struct AppState;

namespace http {

using Handler = std::function<Response(AppState&, const Request&)>;

inline constexpr std::uint64_t mib = 1024 * 1024;
inline constexpr std::uint64_t widest_body_limit = 512 * mib;

/// What the client sees of an InternalError that no handler has turned into an answer.
enum class InternalFailures {
    hidden, // 500 with one fixed message, the error itself on standard error
    shown, // 400 with the error's whole text
};

struct Route {
    std::string_view method;
    std::string_view path; // "/api/ai-canvases/{id}": a name in braces stands for one segment
    Handler handler;
    std::uint64_t body_limit = widest_body_limit;
    InternalFailures failures = InternalFailures::hidden;
};

/// What holds for a group of routes.
struct GroupRules {
    std::uint64_t body_limit = widest_body_limit;
    InternalFailures failures = InternalFailures::hidden;
};

std::vector<Route> group_routes(const GroupRules& rules, std::vector<Route> routes);

/// The table of all routes. A fixed segment wins over a parameter. HEAD runs the handler of GET.
class Router {
public:
    /// Throws std::logic_error when a method of a path is there already.
    void add(const std::vector<Route>& routes);

    /// Gets every request whose path is not in the table, whatever its method.
    void set_fallback(Handler handler) { fallback_.handler = std::move(handler); }

    /// Finds the route, runs its handler and turns every failure into its answer.
    Response handle(AppState& state, Request& request) const;

private:
    std::map<std::string, std::vector<Route>> paths_; // fixed segments stand before parameters
    Route fallback_;
};

}
