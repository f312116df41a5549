#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "http/headers.h"
#include "models/effective.h"
#include "store/state.h"

/// All that a call to an outside service needs. Made for one request, never stored.
struct UpstreamRoute {
    std::string request_id; // a new UUID
    std::string base; // as the user typed it, without "/" at its end
    std::string api_key;
    http::Headers auth_headers;
    std::string upstream_model_id;
    std::string protocol; // the kind of service on the routes of services
    std::optional<std::string> connection_id;
    Json extra; // the public view of the model, or the connection of a service
    bool hosted = false;
    std::vector<std::string> former_keys; // keys that a sign-in replaced; error texts may repeat them too
};

/// Every usable route of a model, the preferred one first; never empty. Takes the data lock. Throws
/// ApiError: 400 for an unknown or disabled model and for a connection with an unusable address or
/// key, 503 when no connection serves the model.
std::vector<UpstreamRoute> resolve_upstream_routes(AppState& state, std::string_view model_id);
std::vector<UpstreamRoute> resolve_upstream_routes(
    const EffectiveSettings& settings, std::string_view model_id);

/// The preferred one. Throws as resolve_upstream_routes.
UpstreamRoute resolve_upstream_route(AppState& state, std::string_view model_id);

/// The route on which work was ordered, from its snapshot: for questions about that work, never for an order.
/// Neither the model nor the connection has to be in use any more, and a connection that was deleted and
/// entered again serves as well. Takes the data lock. Throws ApiError 503 when none leads to that host.
UpstreamRoute resolve_stored_route(AppState& state, const Json& snapshot);

/// The preferred route of the model, which must have this protocol (else 400). Without a model: the first
/// route of this protocol among the models that the canvas may use, in stored order (else 503). Takes the
/// data lock. Throws InternalError.
UpstreamRoute resolve_route_for_protocol(
    AppState& state, std::string_view protocol, std::optional<std::string_view> model_id = std::nullopt);

/// What journals and jobs keep to find the same connection again: {"base", "modelId", "protocol",
/// "relayId" (text or null), "upstreamModelId", "upstreamPath"}. The last is empty for the protocol's own
/// path; older versions left it out then.
Json build_route_snapshot(const UpstreamRoute& route, std::string_view model_id);

/// The path that the model's settings name, else `default_path`.
std::string route_upstream_path_or(const UpstreamRoute& route, std::string_view default_path);

/// The address without "/" and "#" at its end, and without the path of an order such as "/chat/completions",
/// with which relays show it. Otherwise as typed.
std::string_view strip_api_address(std::string_view typed);

/// The same. Throws InternalError unless it is a plain http or https address.
std::string check_api_base_url(std::string_view text);
