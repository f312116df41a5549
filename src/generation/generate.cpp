#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "generation/handlers.h"
#include "generation/intake.h"
#include "generation/run.h"
#include "records/journals.h"
#include "records/running.h"
#include "results/recover.h"
#include "store/app_data.h"

/// Whatever happens to the journal here, the answer comes from the recovery, which never orders anything.
/// Once it has begun, all that was wanted is ordered, even if the connection breaks or the page goes: only
/// the user ends that.
http::Response handle_generate(AppState& state, const http::Request& request)
{
    const std::string user_id = ensure_local_user(state);
    GenerationForm form = read_generation_form(request);
    std::string request_id = form_text_field(form.texts, "clientRequestId");
    if (request_id.empty()) request_id = new_uuid();
    resolve_journal_path(state, user_id, request_id); // refuses a malformed id

    const std::string key = hash_id_pair(user_id, request_id);
    const Json journal{{"key", key}, {"userId", user_id}, {"requestId", request_id}};
    OrderingRequest running(state, key);
    if (!running.entered()) return json_response_202_if_pending(nothing_delivered_answer(journal));

    if (!find_recovery_journal(state, user_id, request_id)) {
        // A user who stops it at once may have come before there was anything to stop.
        if (running.is_stopped() || request.client_gone()) throw ApiError(400, "请求已取消，未提交生成");
        run_generation(state, check_generation_order(state, user_id, request_id, std::move(form)),
            [&] { return running.is_stopped(); });
    }
    running.leave();
    return json_response_202_if_pending(recover_generation(state, journal));
}

http::Response handle_generate_stop(AppState& state, const http::Request& request)
{
    const std::string request_id = request.query("clientRequestId").value_or("");
    stop_ordering(state, hash_id_pair(ensure_local_user(state), request_id));
    return http::json(200, Json::object());
}
