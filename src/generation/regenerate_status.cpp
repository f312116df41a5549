#include "base/error.h"
#include "generation/handlers.h"
#include "generation/regeneration.h"
#include "models/native_video.h"
#include "records/generations.h"
#include "results/find_journal.h"
#include "results/recover.h"

namespace {

using namespace std::chrono_literals;

/// Ordered so long ago without any answer that none will come.
bool is_stale(const Json& journal)
{
    if (!get_json_array(journal, "tasks").empty()) return false;
    const auto updated = parse_rfc3339(get_json_str(journal, "updatedAt"));
    return updated && std::chrono::system_clock::now() - *updated >= 121s;
}

Json find_problem(const Json& journal)
{
    const Json& refusal = get_json_member(journal, "submissionError");
    if (refusal.is_string()) return refusal;
    return is_stale(journal) ? Json("未取得上游任务编号。为避免重复扣费，请核对上游任务") : Json();
}

Json load_result(AppState& state, const Json& journal, const Json& generation)
{
    const Json& id = get_json_member(journal, "generationId");
    if (!get_json_flag(journal, "historySaved") || !id.is_string()) return nullptr;
    Json result = load_user_generation_with_assets(state, id.get_ref<const std::string&>());
    if (!json_equal(get_json_member(result, "userId"), get_json_member(generation, "userId"))) {
        throw ApiError(404, "这条历史记录不存在");
    }
    return result;
}

}

http::Response handle_regenerate_status(AppState& state, const http::Request& request)
{
    const Json generation
        = load_user_generation_with_assets(state, request.query("generationId").value_or(""));
    const std::string asset_id = request.query("assetId").value_or("");
    const std::string request_id = regeneration_request_id(generation, asset_id);
    const auto source = find_journal_by_generation(state, generation);
    const Json journal
        = find_recovery_journal(state, require_str_field(generation, "userId"), request_id).value_or(nullptr);
    const auto route = resolve_minimax_h3_native_route(state, require_str_field(generation, "modelId"));
    const bool eligible = source
        && read_h3_regeneration_source(generation, *source, asset_id, std::chrono::system_clock::now())
        && route && is_minimax_h3_native_video_model(*route);

    const Json problem = find_problem(journal);
    std::string_view progress = "pending";
    if (!problem.is_null())
        progress = "error";
    else if (journal.is_null())
        progress = "ready";
    else if (get_json_str(journal, "state") == "finalized")
        progress = "completed";
    const Json source_options = source ? get_json_member(*source, "nativeOptions") : Json();
    return http::json(200,
        {{"eligible", eligible}, {"requestId", request_id}, {"state", progress},
            {"quality", get_json_member(source_options, "videoQuality")},
            {"retryAllowed", is_regeneration_retry_allowed(journal)}, {"error", problem},
            {"message", eligible ? Json() : Json("仅支持有完整上游任务记录、创建于 7 天内的 H3 768P 视频")},
            {"generation", load_result(state, journal, generation)}});
}
