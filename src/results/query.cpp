#include "results/query.h"

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "base/url.h"
#include "providers/call.h"
#include "providers/outputs.h"
#include "providers/task_reply.h"
#include "records/journals.h"
#include "results/adai_task.h"
#include "results/download.h"
#include "results/interrupted.h"

namespace {

UpstreamRoute find_task_route(
    AppState& state, const Json& journal, const Json& task, const std::string& model_id)
{
    for (const Json* holder : {&task, &journal}) {
        const Json& snapshot = get_json_member(*holder, "nativeProvider");
        if (snapshot.is_object()) return resolve_upstream_route(state, model_id, &snapshot);
    }
    const Json& relay_id = get_json_member(task, "relayId");
    if (!relay_id.is_string()) return resolve_upstream_route(state, model_id);

    std::vector<UpstreamRoute> routes = resolve_upstream_routes(state, model_id);
    const auto found
        = std::ranges::find(routes, relay_id.get_ref<const std::string&>(), &UpstreamRoute::connection_id);
    if (found == routes.end()) throw ApiError(503, "原任务的 API 已停用，请恢复配置后查询");
    return std::move(*found);
}

std::string minimax_query_path(std::string path, const std::string& encoded_id)
{
    constexpr std::string_view order = "/v2/video_generation";
    if (!path.ends_with(order)) return path + "/query/" + encoded_id;
    path.resize(path.size() - order.size());
    return path + "/v2/query/video_generation/" + encoded_id;
}

std::string query_url(const UpstreamRoute& route, const Json& task, const std::string& task_id)
{
    const std::string& protocol = route.protocol;
    const std::string id = form_encode(task_id);
    const auto below
        = [&](std::string_view address) { return std::string(trim_end(address, '/')) + "/" + id; };
    if (protocol == "bfl-flux2-image") return resolve_flux2_polling_url(route.base, task, task_id);
    if (protocol == "google-interactions-image") return below(build_interactions_url(route));

    std::string path;
    if (protocol.starts_with("dashscope-")) {
        path = "/api/v1/tasks/" + id;
    } else if (protocol == "apimart-v1-async-image") {
        path = "/v1/tasks/" + id + "?language=zh";
    } else if (protocol == "minimax-v2-video-generation") {
        path = minimax_query_path(route_upstream_path_or(route, "/v2/video_generation"), id);
    } else {
        path = below(route_upstream_path_or(route, "/v1/videos"));
    }
    return join_api_url(route.base, path);
}

Json ask_provider(AppState& state, const UpstreamRoute& route, const Json& task)
{
    const std::string& task_id = require_str_field(task, "taskId");
    if (route.protocol == "adai-v3-async-image") return find_adai_task(state, route, task_id);
    return get_upstream_json(query_url(route, task, task_id), route);
}

}

TaskProgress query_recovery_task(AppState& state, Json& journal, Json& task, const std::string& model_id)
{
    const UpstreamRoute route = find_task_route(state, journal, task, model_id);
    const auto failed = [&](const std::string& reason) {
        task["state"] = "failed";
        journal["errors"].push_back(reason);
        return TaskProgress{};
    };

    Json reply;
    try {
        reply = ask_provider(state, route, task);
    } catch (const InternalError& error) {
        const auto* const answer = dynamic_cast<const ApiError*>(&error);
        if (answer && (answer->status() == 402 || answer->status() == 422)) return failed(error.message());
        journal["lastRecoveryError"] = error.full_text();
        return {.running = true};
    }
    merge_hosted_billing(journal, reply);
    if (is_upstream_task_failed(reply)) return failed(extract_upstream_error_text(reply, route));

    auto results = extract_output_refs(reply, journal_media_kind(journal));
    if (!results.empty()) return {.results = std::move(results)};
    if (const auto reason = explain_missing_output(route, reply)) return failed(*reason);
    return {.running = true};
}
