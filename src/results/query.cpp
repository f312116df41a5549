#include "results/query.h"

#include <algorithm>

#include "base/error.h"
#include "providers/outputs.h"
#include "providers/protocols.h"
#include "providers/task_reply.h"
#include "records/journals.h"
#include "results/download.h"

namespace {

UpstreamRoute find_task_route(
    AppState& state, const Json& journal, const Json& task, const std::string& model_id)
{
    for (const Json* holder : {&task, &journal}) {
        const Json& snapshot = get_json_member(*holder, "nativeProvider");
        if (snapshot.is_object()) return resolve_stored_route(state, snapshot);
    }
    const Json& relay_id = get_json_member(task, "relayId");
    if (!relay_id.is_string()) return resolve_upstream_route(state, model_id);

    std::vector<UpstreamRoute> routes = resolve_upstream_routes(state, model_id);
    const auto found
        = std::ranges::find(routes, relay_id.get_ref<const std::string&>(), &UpstreamRoute::connection_id);
    if (found == routes.end()) throw ApiError(503, "原任务的 API 已停用，请恢复配置后查询");
    return std::move(*found);
}

Json ask_provider(AppState& state, const UpstreamRoute& route, const Json& task)
{
    require_str_field(task, "taskId");
    return find_provider_protocol(route.protocol).ask(state, route, task);
}

/// Nothing is ordered after an order without an answer, so it can only be the last one.
bool may_be_unanswered(const Json& journal, const Json& task)
{
    return &task == &journal["tasks"].back()
        && (get_json_flag(journal, "outcomeUnknown") || get_json_str(journal, "state") == "running");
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

    task.erase("unlisted");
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
    if (extract_upstream_task_status(reply) != "unlisted") return {.running = true};
    task["unlisted"] = true;
    if (!may_be_unanswered(journal, task)) return {.running = true}; // accepted: it will be listed soon
    journal["outcomeUnknown"] = true;
    return {.unheard = true};
}
