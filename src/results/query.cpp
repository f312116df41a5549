#include "results/query.h"

#include <algorithm>

#include "base/error.h"
#include "base/time.h"
#include "providers/outputs.h"
#include "providers/protocols.h"
#include "providers/refusal.h"
#include "providers/task_reply.h"
#include "records/journals.h"
#include "results/download.h"

namespace {

/// A task may be unknown for a moment after its order, and a key may be wrong until the user sees it.
constexpr std::chrono::minutes longest_refusal{10};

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

TaskProgress leave_in_doubt(Json& task, std::string reason)
{
    task["doubt"] = std::move(reason);
    return {.is_in_doubt = true};
}

/// The question was refused, not the work. It ends the waiting once there was nothing else for a while.
TaskProgress note_refusal(Json& task, std::string reason)
{
    const auto since = parse_rfc3339(get_json_str(task, "refusedSince"));
    if (!since) task["refusedSince"] = format_now_rfc3339();
    if (since && std::chrono::system_clock::now() - *since > longest_refusal)
        return leave_in_doubt(task, std::move(reason));
    return {.running = true};
}

}

TaskProgress query_recovery_task(AppState& state, Json& journal, Json& task, const std::string& model_id)
{
    UpstreamRoute route = find_task_route(state, journal, task, model_id);
    const std::string kind = journal_media_kind(journal);
    route.extra["mediaKind"] = kind; // the model may have been deleted
    const auto failed = [&](const std::string& reason) {
        task["state"] = "failed";
        journal["errors"].push_back(reason);
        return TaskProgress{};
    };

    task.erase("unlisted");
    task.erase("doubt");
    Json reply;
    try {
        reply = ask_provider(state, route, task);
    } catch (const InternalError& error) {
        const auto* const answer = dynamic_cast<const ApiError*>(&error);
        if (answer && (answer->status() == 402 || answer->status() == 422)) return failed(error.message());
        journal["lastRecoveryError"] = error.full_text();
        const bool is_refusal = answer && answer->code() == error_code::upstream_rejected;
        return is_refusal ? note_refusal(task, error.full_text()) : TaskProgress{.running = true};
    }
    merge_hosted_billing(journal, reply);
    if (is_upstream_task_failed(reply)) return failed(extract_upstream_error_text(reply, route));

    auto results = is_upstream_task_running(reply) ? std::vector<std::string>()
                                                   : extract_output_refs(reply, kind, route.base);
    if (!results.empty()) return {.results = std::move(results)};
    if (const auto reason = explain_failed_task(route, reply)) return failed(*reason);
    if (auto reason = explain_missing_output(route, reply)) return leave_in_doubt(task, std::move(*reason));

    const std::string status = extract_upstream_task_status(reply);
    if (has_upstream_error(reply)) {
        journal["lastRecoveryError"] = extract_upstream_error_text(reply, route);
        if (status.empty()) return note_refusal(task, journal["lastRecoveryError"]);
    }
    task.erase("refusedSince");
    if (status == "unlisted") task["unlisted"] = true;
    return {.running = true};
}
