#pragma once

#include "base/json.h"
#include "providers/route.h"
#include "store/state.h"

/// Relays lack the paths of some makers, and sell their models in OpenAI's form instead
/// (ProviderProtocol::order_by_relay).

/// Whether the route's connection is known to be such a relay. Asks it, where its answer to an order wouldn't
/// tell; then route and snapshot get the path that it has.
bool needs_relay_form(AppState& state, UpstreamRoute& route, Json& snapshot);

/// To be called once the relay has taken an order in that form, with the route as it led before.
void remember_relay_form(AppState& state, const UpstreamRoute& route);

/// Leads the route there, and its snapshot (build_route_snapshot), by which the work is asked for. The
/// settings stay as they are. `makerProtocol` in the route's `extra` tells where it led before. Throws as
/// resolve_stored_route does.
void change_to_relay_form(AppState& state, UpstreamRoute& route, Json& snapshot);
