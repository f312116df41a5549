#include "results/query.h"

#include <algorithm>

#include "base/error.h"
#include "base/time.h"
#include "providers/protocols.h"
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

TaskAnswer leave_in_doubt(Json& task, std::string reason)
{
    task["doubt"] = std::move(reason);
    return {TaskState::lost};
}

/// The question was refused, not the work. It ends the waiting once there was nothing else for a while.
TaskAnswer note_refusal(Json& task, std::string reason)
{
    const auto since = parse_rfc3339(get_json_str(task, "refusedSince"));
    if (!since) task["refusedSince"] = format_now_rfc3339();
    if (since && std::chrono::system_clock::now() - *since > longest_refusal)
        return leave_in_doubt(task, std::move(reason));
    return {TaskState::running};
}

}

TaskAnswer query_recovery_task(AppState& state, Json& journal, Json& task, const std::string& model_id)
{
    UpstreamRoute route = find_task_route(state, journal, task, model_id);
    const std::string kind = journal_media_kind(journal);
    route.extra["mediaKind"] = kind; // the model may have been deleted
    const auto failed = [&](const std::string& reason) {
        task["state"] = "failed";
        journal["errors"].push_back(reason);
        return TaskAnswer{TaskState::failed};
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
        return is_refusal ? note_refusal(task, error.full_text()) : TaskAnswer{TaskState::running};
    }
    merge_hosted_billing(journal, reply);

    TaskAnswer answer = read_task_answer(route, reply, kind);
    if (answer.state == TaskState::has_results) return answer;
    if (answer.state == TaskState::failed) return failed(answer.text);
    if (answer.state == TaskState::lost) return leave_in_doubt(task, std::move(answer.text));
    if (!answer.text.empty()) journal["lastRecoveryError"] = answer.text;
    if (answer.state == TaskState::unanswered) return note_refusal(task, std::move(answer.text));
    task.erase("refusedSince");
    if (answer.state == TaskState::unlisted) task["unlisted"] = true;
    return answer;
}
