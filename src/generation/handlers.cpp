#include "generation/handlers.h"

#include "base/error.h"
#include "base/hash.h"
#include "generation/regeneration.h"
#include "records/journals.h"
#include "records/running.h"
#include "results/interrupted.h"
#include "results/progress.h"
#include "results/recover.h"
#include "store/app_data.h"

namespace {

std::string_view phase_of(const JournalFacts& journal, bool is_ordering)
{
    if (journal.state == "finalized") return "completed";
    // Its first pictures are there while the others are still being made.
    if (is_ordering && journal.state == "running") return "generating";
    if (journal.has_undelivered) return "download-pending";
    return journal.has_outputs ? "saving" : "generating";
}

}

/// Asked about once a second, also while a journal of 100 MB is written: everything but a journal without
/// results is answered from memory.
http::Response handle_generate_progress(AppState& state, const http::Request& request)
{
    const std::string user_id = ensure_local_user(state);
    const std::string request_id = request.query("clientRequestId").value_or("");
    const auto path = resolve_journal_path(state, user_id, request_id);
    // Asked first: a journal that was read before its order ended would look cut off.
    const bool is_ordering = is_being_ordered(state, path.stem());
    const auto journal = find_journal_facts(state, path);
    if (!journal) throw ApiError(404, "生成任务尚未开始");
    if (!journal->valid) load_generation_journal(state, user_id, request_id); // says what is wrong

    if (const auto download = find_download_progress(state, journal->path.stem()))
        return http::json(200, *download);
    if (!is_ordering && !journal->has_tasks && !journal->has_outputs) {
        const auto whole = find_recovery_journal(state, user_id, request_id);
        if (!whole) throw ApiError(404, "生成任务尚未开始");
        const auto end = explain_interrupted_journal(*whole);
        if (end) return http::json(200, {{"phase", "unknown"}, {"message", end->message}});
    }
    Json progress{{"phase", phase_of(*journal, is_ordering)}};
    if (progress["phase"] == "generating" && !journal->recovery_error.empty())
        progress["message"] = journal->recovery_error;
    if (journal->is_unwritten)
        progress["message"] = "磁盘暂时无法写入，结果保留在内存中；请检查磁盘空间，不要退出软件";
    return http::json(200, progress);
}

http::Response handle_generate_recover(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string user_id = ensure_local_user(state);
    const std::string& request_id = require_str_field(body, "clientRequestId");

    // Asked before the journal is looked for: a request that is under way writes its own at any moment.
    const std::string key = hash_id_pair(user_id, request_id);
    const bool is_ordering = is_being_ordered(state, key);
    auto journal = find_recovery_journal(state, user_id, request_id);
    if (!journal) {
        // Whoever hears that orders anew. So an order that still waits for the data lock must not go out.
        if (!is_ordering && refuse_ordering(state, key))
            throw ApiError(404, "恢复任务不存在", error_code::never_ordered);
        return json_response_202_if_pending(nothing_delivered_answer({{"requestId", request_id}}));
    }
    if (is_refused_regeneration(*journal)) {
        return http::json(409,
            {{"error", (*journal)["submissionError"]},
                {"retryAllowed", is_regeneration_retry_allowed(*journal)}});
    }
    return json_response_202_if_pending(recover_generation(state, std::move(*journal)));
}
