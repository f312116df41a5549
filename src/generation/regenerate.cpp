#include <algorithm>

#include "base/error.h"
#include "base/hash.h"
#include "base/time.h"
#include "generation/handlers.h"
#include "generation/regeneration.h"
#include "models/native_video.h"
#include "providers/video.h"
#include "records/journals.h"
#include "records/make_room.h"
#include "records/media_types.h"
#include "records/own_works.h"
#include "records/running.h"
#include "records/work_files.h"
#include "results/find_journal.h"
#include "results/recover.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

/// What a request for a new version is answered once there is a journal of one.
http::Response describe_regeneration_state(const Json& journal)
{
    const Json& refusal = get_json_member(journal, "submissionError");
    if (refusal.is_string()) throw ApiError(409, refusal.get<std::string>());
    const Json& id = get_json_member(journal, "requestId");
    const bool done = get_json_str(journal, "state") == "finalized";
    return http::json(
        202, {{"requestId", id}, {"clientRequestId", id}, {"state", done ? "completed" : "pending"}});
}

/// What is needed to order a new version of one video.
struct Order {
    Json work;
    std::string request_id;
    Json source; // the journal of the work
    std::string source_task_id;
    std::string model_id;
    UpstreamRoute route;
};

/// Only the account that made the video knows its task. `snapshot` names it; older journals have none.
UpstreamRoute find_route(AppState& state, const std::string& model_id, const Json& snapshot)
{
    std::vector<UpstreamRoute> routes = resolve_upstream_routes(state, model_id);
    if (!snapshot.is_object()) return std::move(routes.front());
    const UpstreamRoute stored = resolve_stored_route(state, snapshot);
    const auto route = std::ranges::find(routes, stored.connection_id, &UpstreamRoute::connection_id);
    if (route == routes.end()) throw ApiError(503, "任务使用的模型或 API 已变更，请恢复原配置后查询");
    route->extra["upstreamPath"] = stored.extra["upstreamPath"];
    return std::move(*route);
}

Order check_order(AppState& state, Json work, const std::string& asset_id, std::string request_id)
{
    auto source = find_journal_of_work(state, work);
    if (!source) throw ApiError(400, "当前视频没有可用的原任务编号");
    auto task_id = read_h3_regeneration_source(work, *source, asset_id, std::chrono::system_clock::now());
    if (!task_id) {
        throw ApiError(400, "此视频不符合 2K 再生成条件：需要有效的原 H3 768P 任务记录");
    }
    std::string model_id = require_str_field(*source, "modelId");
    const auto native_route = resolve_minimax_h3_native_route(state, model_id);
    if (!native_route || !is_minimax_h3_native_video_model(*native_route)) {
        throw ApiError(400, "当前模型不支持 H3 2K 再生成");
    }
    UpstreamRoute route = find_route(state, model_id, get_json_member(*source, "nativeProvider"));
    return {std::move(work), std::move(request_id), std::move(*source), std::move(*task_id),
        std::move(model_id), std::move(route)};
}

/// `earlier` is the journal of a failed attempt, or null.
Json build_journal(const Order& order, const Json& earlier)
{
    Json journal = order.source;
    for (const char* key : {"legacyH3Id", "legacyOutputTaskIds", "submissionError", "aiCanvasId",
             "precisionDiagnosticInput", "localEdit", "localSourcePath", "lastRecoveryError", "ledgerTxId",
             "costCents", "costPoints", "mainRefusal"}) {
        journal.erase(key);
    }
    const auto attempts = as_unsigned(get_json_member(earlier, "nativeRegenerationAttempt")).value_or(0);
    journal.update(new_journal(get_json_str(order.work, "userId"), order.request_id));
    journal.update({
        {"historySaved", false},
        {"quantity", 1},
        {"regeneration", true},
        {"reusedFromGenerationId", order.work["id"]},
        {"nativeProvider", build_route_snapshot(order.route, order.model_id)},
        {"retryAllowed", false},
        {"nativeRegenerationAttempt", std::max(attempts + 1, attempts)},
    });
    if (!earlier.is_null()) journal["generationId"] = get_json_member(earlier, "generationId");
    journal["nativeOptions"]["videoQuality"] = "2K";
    return journal;
}

/// The new work keeps inputs of its own: either can be deleted without the other.
Json copy_inputs(AppState& state, const Json& work)
{
    Json copies = Json::array();
    for (const Json& asset : get_json_array(work, "assets")) {
        if (get_json_str(asset, "kind") != "input") continue;
        const std::string path
            = data_names::new_upload(edit_asset_extension_for_mime(require_str_field(asset, "mimeType")));
        share_work_file(state, require_str_field(asset, "filePath"), path);
        Json copy = asset;
        for (const char* key : {"id", "generationId", "workflowState", "createdAt", "updatedAt"})
            copy.erase(key);
        copy["filePath"] = path;
        copies.push_back(std::move(copy));
    }
    return copies;
}

/// Orders the new version and keeps in the journal what became of it.
void submit(AppState& state, const Order& order, Json& journal)
{
    const auto note_failure = [&](const std::string& message, bool nothing_started) {
        journal["submissionError"] = message;
        journal["outcomeUnknown"] = !nothing_started;
        journal["retryAllowed"] = nothing_started;
        save_generation_journal(state, journal);
    };
    try {
        journal["inputAssets"] = copy_inputs(state, order.work);
        journal["outcomeUnknown"] = true; // should the program end before the answer is noted
        write_generation_journal(state, journal);
    } catch (const InternalError& error) {
        note_failure(error.full_text(), true);
        throw;
    }

    std::optional<std::string> task_id;
    try {
        task_id = order_minimax_2k_video(order.route, order.source_task_id);
    } catch (const ApiError& error) {
        note_failure(error.message(), error.code() == error_code::upstream_rejected);
        throw;
    }
    journal["updatedAt"] = format_now_rfc3339();
    if (task_id) {
        journal["tasks"] = Json::array(
            {{{"index", 0}, {"taskId", *task_id}, {"nativeProvider", journal["nativeProvider"]}}});
        journal["state"] = "ready";
        journal["outcomeUnknown"] = false;
    } else {
        journal["submissionError"] = "再生成未返回任务编号，为避免重复扣费，请核对上游原请求";
    }
    save_generation_journal(state, journal);
}

}

http::Response handle_regenerate_submit(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    Json work = load_own_work(state, require_str_field(body, "generationId"));
    const std::string& asset_id = require_str_field(body, "assetId");
    const std::string user_id = require_str_field(work, "userId");
    const std::string request_id = regeneration_request_id(work, asset_id);
    const auto path = resolve_journal_path(state, user_id, request_id);

    // From here on nobody else orders this version, and no recovery touches its journal.
    const OrderingRequest running(state, hash_id_pair(user_id, request_id));
    if (!running.entered()) return describe_regeneration_state({{"requestId", request_id}});
    const Json earlier = find_recovery_journal(state, user_id, request_id).value_or(nullptr);
    if (!earlier.is_null() && !is_regeneration_retry_allowed(earlier))
        return describe_regeneration_state(earlier);

    const Order order = check_order(state, std::move(work), asset_id, request_id);
    require_room_for_order(state);
    Json journal = build_journal(order, earlier);
    write_new_journal(DataLock(state), path, journal);
    submit(state, order, journal);
    return describe_regeneration_state(journal);
}
