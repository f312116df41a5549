/*
 * Finds the route for a request and runs its handler. Patterns are kept in a sorted map, so that
 * the first one that fits a path is also the most specific. The path alone selects the entry; the
 * method is looked up within it. Decoding the parameters, setting the body limit and running the
 * handler all happen inside answer, which turns what they throw into a response.
 */
#include "http/router.h"

#include <algorithm>
#include <optional>
#include <stdexcept>

#include "base/text.h"
#include "base/url.h"

namespace http {

namespace {

bool is_parameter(std::string_view segment)
{
    return segment.starts_with('{');
}

/// The pattern in a form that sorts fixed segments before parameters.
std::string sort_key(std::string_view pattern)
{
    std::string key;
    for (const std::string_view segment : split(pattern, '/')) {
        // The byte 0x7f sorts after all other ASCII, so "/api/new" comes before "/api/{id}".
        // Parameter names drop out of the key: "/api/{id}" and "/api/{name}" share one.
        key += is_parameter(segment) ? "\x7f" : segment;
        key += '/';
    }
    return key;
}

/// The raw values of the pattern's parameters; nothing when the path does not fit.
std::optional<Pairs> match(std::string_view pattern, const std::vector<std::string_view>& path)
{
    const auto segments = split(pattern, '/');
    if (segments.size() != path.size()) return std::nullopt;
    Pairs parameters;
    for (std::size_t i = 0; i < segments.size(); ++i) {
        if (is_parameter(segments[i])) {
            // A parameter needs some text: "/api/" does not fit "/api/{id}".
            if (path[i].empty()) return std::nullopt;
            // Cuts off both braces, so "{id}" is stored as "id".
            parameters.emplace_back(segments[i].substr(1, segments[i].size() - 2), path[i]);
        } else if (segments[i] != path[i]) {
            return std::nullopt;
        }
    }
    return parameters;
}

void decode(Pairs& parameters)
{
    for (auto& [name, value] : parameters) {
        value = percent_decode(value);
        // Unlike in a query, broken bytes are not replaced here: the repaired value would name
        // something other than what was asked for.
        if (make_valid_utf8(value) != value) throw Refusal{400, "Invalid UTF-8 in the path"};
    }
}

/// `work` with every failure turned into its answer.
template <class Work>
Response answer(InternalFailures failures, const Work& work)
{
    try {
        return work();
    } catch (const Refusal& refusal) {
        return text(refusal.status, refusal.text);
    } catch (const ApiError& failure) {
        // Failures that have an answer of their own are caught before std::exception, which would
        // otherwise take those derived from it.
        return error(failure);
    } catch (const std::exception& failure) {
        if (failures == InternalFailures::shown) return error(shown_error(failure));
        return error(make_local_data_error(failure));
    }
}

Response method_not_allowed(const std::vector<Route>& routes)
{
    std::string methods;
    for (const Route& route : routes) methods += (methods.empty() ? "" : ", ") + std::string(route.method);
    return {405, {{"allow", methods}}, {}};
}

}

std::vector<Route> group_routes(const GroupRules& rules, std::vector<Route> routes)
{
    for (Route& route : routes) {
        // The group's rules overwrite whatever limit and failure mode a route brought along.
        route.body_limit = rules.body_limit;
        route.failures = rules.failures;
    }
    return routes;
}

void Router::add(const std::vector<Route>& routes)
{
    for (const Route& route : routes) {
        auto& known = paths_[sort_key(route.path)];
        for (const Route& other : known) {
            // Patterns that differ just in parameter names are refused too, because handle matches
            // by the first route's path and would give the others the wrong names.
            if (other.method == route.method || other.path != route.path) {
                throw std::logic_error("two routes for " + std::string(route.path));
            }
        }
        known.push_back(route);
    }
}

Response Router::handle(AppState& state, Request& request) const
{
    const auto run = [&](const Route& route, Pairs parameters) {
        return answer(route.failures, [&] {
            // The values are decoded after the path was split, so an encoded slash stays inside
            // its segment. The limit must be set before the handler can read the body.
            decode(parameters);
            request.set_route(std::move(parameters), route.body_limit);
            return route.handler(state, request);
        });
    };
    const auto path = split(request.path(), '/');
    // Only the lookup sees GET; the handler still finds HEAD in the request.
    const std::string_view method = request.method() == "HEAD" ? "GET" : std::string_view(request.method());
    for (const auto& [key, routes] : paths_) {
        auto parameters = match(routes.front().path, path);
        if (!parameters) continue;
        const auto route = std::ranges::find(routes, method, &Route::method);
        // The first fitting pattern is final. If "/a/new" has only GET, a DELETE for it gets 405
        // even when "/a/{id}" has a DELETE.
        return route == routes.end() ? method_not_allowed(routes) : run(*route, std::move(*parameters));
    }
    return run(fallback_, {});
}

}
