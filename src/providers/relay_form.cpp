#include "providers/relay_form.h"

#include "providers/learned.h"
#include "providers/protocols.h"

bool needs_relay_form(AppState& state, UpstreamRoute& route, Json& snapshot)
{
    const ProviderProtocol& protocol = find_provider_protocol(route.protocol);
    if (protocol.find_path) {
        const auto path = protocol.find_path(route);
        if (path) route.extra["upstreamPath"] = snapshot["upstreamPath"] = *path;
        return !path;
    }
    return protocol.order_by_relay && state.shared<Learned<RelayForm>>().find(route).is_needed;
}

void remember_relay_form(AppState& state, const UpstreamRoute& route)
{
    state.shared<Learned<RelayForm>>().keep(route, {.is_needed = true});
}

void change_to_relay_form(AppState& state, UpstreamRoute& route, Json& snapshot)
{
    Json wanted = snapshot;
    const bool is_film = get_json_str(route.extra, "mediaKind") == "video";
    wanted["protocol"] = is_film ? "openai-chat-completions-video-stream" : "openai-v1-images-generations";
    wanted["upstreamPath"] = ""; // the model's own is that of its maker
    UpstreamRoute changed = resolve_stored_route(state, wanted); // the key may travel in another header
    changed.extra["makerProtocol"] = route.protocol;
    changed.request_id = std::move(route.request_id);
    route = std::move(changed);
    snapshot = std::move(wanted);
}
