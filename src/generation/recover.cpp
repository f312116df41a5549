#include "results/recover.h"
#include "base/error.h"
#include "base/hash.h"
#include "generation/handlers.h"
#include "generation/regeneration.h"
#include "records/running.h"
#include "store/app_data.h"

http::Response handle_generate_recover(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const std::string user_id = ensure_local_user(state);
    const std::string& request_id = require_str_field(body, "clientRequestId");

    // Asked before the journal is looked for: a request that is under way writes its own at any moment.
    const bool is_submitting = is_submission_running(state, hash_id_pair(user_id, request_id));
    auto journal = find_recovery_journal(state, user_id, request_id);
    if (!journal) {
        if (!is_submitting) throw ApiError(404, "恢复任务不存在");
        return json_response_202_if_pending(nothing_delivered_answer({{"requestId", request_id}}));
    }
    if (is_refused_regeneration(*journal)) {
        return http::json(409,
            {{"error", (*journal)["submissionError"]},
                {"retryAllowed", is_regeneration_retry_allowed(*journal)}});
    }
    return json_response_202_if_pending(recover_generation(state, std::move(*journal)));
}
