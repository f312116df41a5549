/*
 * Prepares a model for MiniMax's own video API and judges whether a record fits that API. The
 * first function lays the connection of the model's first route over its public view; the second
 * reads only the record it is given, so it needs no settings.
 */
#include "models/native_video.h"

#include <algorithm>

#include "base/text.h"
#include "models/effective.h"

namespace {

constexpr std::string_view native_path = "/v2/video_generation";

}

std::optional<Json> resolve_minimax_h3_native_route(AppState& state, std::string_view model_id)
{
    const auto settings = load_effective_api_settings(state);
    auto resolved = resolve_model_route(*settings, model_id);
    if (!resolved || resolved->routes.empty()) return std::nullopt;

    const ResolvedModelRoute& route = resolved->routes.front();
    Json& record = resolved->view;
    // The authentication members go in first, so the explicit connection fields below win where
    // names collide.
    record.update(route.auth);
    record["baseUrl"] = route.base_url;
    record["apiKey"] = route.api_key;
    record["upstreamModelId"] = route.upstream_model_id;
    record["protocol"] = route.protocol;
    record["maxReferenceImageBytes"] = route.max_image_bytes;
    // Clears a path in the view that the route does not mark as the model's own. The check below
    // takes an empty path as fitting.
    if (!route.has_path_of_model) record["upstreamPath"] = nullptr;
    return record;
}

bool is_minimax_h3_native_video_model(const Json& record)
{
    const Json& own = get_json_member(record, "protocol");
    const Json& protocol = own.is_string() ? own : get_json_member(record, "providerProtocol");
    if (protocol != "minimax-v2-video-generation") return false;

    std::string name
        = ascii_lower(get_json_str(record, "id") + ' ' + get_json_str(record, "upstreamModelId"));
    // One spelling for all separators: "H3 Max" and "h3_max" both become "h3-max" and are turned
    // away.
    std::ranges::replace_if(name, [](char c) { return c == ' ' || c == '_'; }, '-');
    if (contains_any(name, {"h3-max"})) return false;

    const std::string& path = get_json_str(record, "upstreamPath");
    // Trailing slashes do not matter, and a prefix before the native path is allowed.
    return path.empty() || trim_end(path, '/').ends_with(native_path);
}
