#include "results/recover.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/time.h"
#include "providers/call.h"
#include "providers/outputs.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/journals.h"
#include "records/own_works.h"
#include "records/record_lock.h"
#include "records/running.h"
#include "results/download.h"
#include "results/interrupted.h"
#include "results/legacy_tasks.h"
#include "results/posters.h"
#include "results/query.h"
#include "results/save.h"
#include "store/unwritten.h"

namespace {

/// Then the request is like one that never came, and so is the edit that wanted it.
void forget_unsent(AppState& state, const Json& journal)
{
    if (!remove_unsent_journal(DataLock(state), journal)) return;
    const Json& canvas_id = get_json_member(journal, "aiCanvasId");
    if (!canvas_id.is_string()) return;
    try {
        change_job_record(state, "jobs", {{"canvasId", canvas_id}, {"requestId", journal["requestId"]}},
            {{"status", job_status::failed}, {"message", "应用已重启，此次未提交生成"}});
    } catch (const ApiError&) {
        // The canvas is gone.
    }
}

Json answer_from_history(AppState& state, const Json& journal)
{
    const std::string& id = require_str_field(journal, "generationId");
    Json work = load_own_work(state, id);
    if (add_missing_posters(state, work)) work = load_own_work(state, id);
    return {{"state", "completed"}, {"generation", std::move(work)},
        {"clientRequestId", journal["requestId"]}, {"errors", get_json_member(journal, "errors")}};
}

/// One run over a journal: asks, fetches and saves what there is.
class Recovery {
public:
    Recovery(AppState& state, Json& journal)
        : state_(state)
        , journal_(journal)
    {
    }

    Json run()
    {
        if (was_cut_off() && !has_last_submission("tasks") && !has_last_submission("outputs"))
            note_unknown_order();
        with_noted_failure([&] { ask_hosted_account(); });
        ask_for_tasks();
        if (unasked_ && !task_running_ && journal_["outputs"].empty()) throw *unasked_;
        if (const auto end = explain_interrupted_journal(journal_)) {
            if (!journal_["tasks"].empty()) save_journal(); // who asks whether it still runs reads the file
            return {{"state", "pending"}, {"clientRequestId", journal_["requestId"]},
                {"message", end->message}, {"serviceWords", end->words}, {"hasTask", end->has_task},
                {"outcomeUnknown", true}};
        }
        const auto unusable = fetch_results(state_, journal_, 0, !task_running_);
        leave_out_covers(journal_);

        const bool nothing_delivered = count(is_output_delivered) == 0;
        const std::size_t pending = count(is_output_undelivered);
        const bool is_all_unusable
            = nothing_delivered && !task_running_ && !unusable.empty() && pending == unusable.size();
        if (nothing_delivered && !is_all_unusable && is_undecided()) {
            save_journal();
            return nothing_delivered_answer(journal_);
        }
        for (const auto& [index, reason] : unusable) note_failed_download(journal_, reason);
        if (unasked_) note_failed_download(journal_, unasked_->message());
        for (const Json& task : journal_["tasks"]) {
            if (const std::string& doubt = get_json_str(task, "doubt"); !doubt.empty())
                note_failed_download(journal_, doubt);
        }
        Json answer = save(); // else it would be fetched again every minute, for a day
        if (!is_all_unusable) return answer;
        throw ApiError(400, "结果已生成，但无法使用：" + unusable.begin()->second + "。重新生成会再次付费");
    }

private:
    std::size_t count(bool (*matches)(const Json&)) const
    {
        return std::size_t(std::ranges::count_if(journal_["outputs"], matches));
    }

    bool save_journal()
    {
        journal_["updatedAt"] = format_now_rfc3339();
        return save_generation_journal(state_, journal_);
    }

    /// A killed program was sending orders. The last one may have been accepted, whatever came of the others.
    bool was_cut_off() const
    {
        return get_json_str(journal_, "state") == "running"
            && get_json_str(journal_, "instance") != process_instance_id();
    }

    /// True for a task or a result of the last order.
    bool is_last_submission(const Json& entry) const
    {
        const Json& submissions = get_json_array(journal_, "nativeSubmissionIndices");
        return !submissions.empty()
            && as_unsigned(get_json_member(entry, "index")) == as_unsigned(submissions.back());
    }

    bool has_last_submission(const char* list) const
    {
        return std::ranges::any_of(
            journal_[list], [&](const Json& entry) { return is_last_submission(entry); });
    }

    void note_unknown_order()
    {
        const bool is_only_one = get_json_array(journal_, "nativeSubmissionIndices").size() < 2;
        journal_["errors"].push_back(
            is_only_one ? "应用已重启，原请求连接已结束" : "应用已重启，最后一次提交的结果未知");
        journal_["outcomeUnknown"] = true;
        journal_["state"] = "ready";
    }

    /// A connection that is gone must not keep the other results of the request from arriving.
    template <class Question>
    void with_noted_failure(const Question& ask)
    {
        try {
            ask();
        } catch (const ApiError& error) {
            if (!unasked_) unasked_ = error;
        }
    }

    /// The hosted account keeps the results of an order whose answer got lost.
    void ask_hosted_account()
    {
        const Json& provider = get_json_member(journal_, "nativeProvider");
        const Json& submissions = get_json_array(journal_, "nativeSubmissionIndices");
        if (get_json_str(provider, "relayId") != "hosted" || !get_json_flag(journal_, "outcomeUnknown")
            || submissions.empty()) {
            return;
        }
        const auto last = as_unsigned(submissions.back());
        if (!last) return;

        const UpstreamRoute route = resolve_stored_route(state_, provider);
        const std::string path
            = "/v1/wallet/results/" + get_json_str(journal_, "key") + ":" + std::to_string(*last);
        Json reply;
        try {
            reply = get_upstream_json(join_api_url(route.base, path), route);
        } catch (const ApiError& error) {
            if (error.status() != 422) return;
            journal_["outcomeUnknown"] = false;
            journal_["errors"].push_back(error.full_text());
            save_generation_journal(state_, journal_);
            return;
        }
        auto results = extract_output_refs(reply, journal_media_kind(journal_), route.base);
        if (results.empty()) return;
        merge_hosted_billing(journal_, reply);
        journal_["outcomeUnknown"] = false;
        Json& errors = journal_["errors"];
        if (!errors.empty()) errors.erase(errors.size() - 1);
        note_results(state_, journal_, std::move(results), *last);
    }

    void ask_for_tasks()
    {
        if (journal_["tasks"].empty()) return;
        const std::string model_id = require_str_field(journal_, "modelId");
        journal_.erase("lastRecoveryError");
        Json& tasks = journal_["tasks"];
        for (std::size_t i = 0; i < tasks.size(); ++i) {
            Json& task = tasks[i];
            const std::uint64_t submission = as_unsigned(get_json_member(task, "index")).value_or(i);
            if (get_json_str(task, "state") == "failed" || has_delivered(submission)) continue;
            with_noted_failure(
                [&] { take(task, submission, query_recovery_task(state_, journal_, task, model_id)); });
        }
    }

    void take(const Json& task, std::uint64_t submission, TaskAnswer answer)
    {
        if (is_last_submission(task)) {
            if (answer.state == TaskState::failed) journal_["outcomeUnknown"] = false;
            // Its answer was lost, and the provider does not list it: perhaps it never got there.
            if (answer.state == TaskState::unlisted
                && (was_cut_off() || get_json_flag(journal_, "outcomeUnknown"))) {
                if (was_cut_off()) note_unknown_order();
                answer.state = TaskState::lost;
            }
        }
        task_running_ |= answer.state == TaskState::running || answer.state == TaskState::unlisted;
        is_doubtful_ |= answer.state == TaskState::lost;
        note_results(state_, journal_, std::move(answer.results), submission);
    }

    bool has_delivered(std::uint64_t index) const
    {
        return std::ranges::any_of(journal_["outputs"], [&](const Json& output) {
            return as_unsigned(get_json_member(output, "index")) == index
                && (is_output_delivered(output) || is_left_out(output));
        });
    }

    /// Whether the page is told to go on waiting while nothing has arrived.
    bool is_undecided() const
    {
        return task_running_ || get_json_flag(journal_, "outcomeUnknown")
            || (get_json_str(journal_, "state") == "running" && get_json_array(journal_, "errors").empty());
    }

    /// The rest may be asked for or fetched again.
    bool is_incomplete() const
    {
        return task_running_ || is_doubtful_ || unasked_ || count(is_output_undelivered) > 0;
    }

    Json save()
    {
        SavedResults saved = save_recovered_outputs(state_, journal_, is_incomplete());
        journal_["state"] = is_incomplete() ? "ready" : "finalized";
        journal_["historySaved"] = true;
        if (save_journal()) remove_fetched_files(state_, journal_);
        if (!saved.refusal.empty()) throw ApiError(400, saved.refusal);
        return {{"state", task_running_ ? "pending" : "completed"}, {"generation", std::move(saved.work)},
            {"clientRequestId", journal_["requestId"]}, {"errors", get_json_member(journal_, "errors")},
            {"deliveredCount",
                count([](const Json& output) { return get_json_member(output, "savedAsset").is_object(); })},
            {"pendingDownloadCount", count(is_output_undelivered)},
            {"outcomeUnknown", get_json_member(journal_, "outcomeUnknown")}};
    }

    AppState& state_;
    Json& journal_;
    bool task_running_ = false;
    bool is_doubtful_ = false; // nobody waits for the last order, but it may still show up
    std::optional<ApiError> unasked_; // the first reason why somebody could not be asked at all
};

Json advance(AppState& state, Json& journal, bool is_ordering)
{
    if (get_json_str(journal, "state") == "finalized" && get_json_flag(journal, "historySaved")) {
        return answer_from_history(state, journal);
    }
    const Json& refusal = get_json_member(journal, "submissionError");
    if (get_json_flag(journal, "regeneration") && refusal.is_string()) {
        throw ApiError(409, refusal.get<std::string>());
    }
    const Json& canvas_id = get_json_member(journal, "aiCanvasId");
    if (canvas_id.is_string()) load_edit_canvas(state, canvas_id.get<std::string>());
    if (is_ordering) return nothing_delivered_answer(journal);
    return Recovery(state, journal).run();
}

}

std::optional<Json> find_recovery_journal(
    AppState& state, std::string_view user_id, std::string_view request_id)
{
    auto journal = load_generation_journal(state, user_id, request_id);
    if (journal && is_journal_unsent(*journal)) {
        forget_unsent(state, *journal);
        journal = load_generation_journal(state, user_id, request_id); // another request may have begun anew
    }
    if (journal) return journal;
    return import_legacy_h3_task(
        state, user_id, [&](const Json& entry) { return get_json_str(entry, "id") == request_id; });
}

Json recover_generation(AppState& state, Json journal)
{
    const std::string key = require_str_field(journal, "key");
    const RecordLock lock(state, key);
    // Asked first: the journal of a run that ends in between would be older than its last one.
    const bool is_ordering = is_being_ordered(state, key);
    auto stored = load_generation_journal(
        state, require_str_field(journal, "userId"), require_str_field(journal, "requestId"));
    if (stored) journal = std::move(*stored);

    try {
        write_unwritten(state,
            resolve_journal_path(state, get_json_str(journal, "userId"), get_json_str(journal, "requestId")));
        return advance(state, journal, is_ordering);
    } catch (const InternalError& error) {
        if (!is_disk_refusal(error)) throw;
        // Nothing is lost: the results are in the journal, and that is in memory if need be.
        journal["lastRecoveryError"] = "磁盘暂时无法写入，结果已保留，将自动重试：" + error.full_text();
        if (!is_ordering) save_generation_journal(state, journal); // else who orders has a newer one
        return nothing_delivered_answer(journal);
    }
}

Json nothing_delivered_answer(const Json& journal)
{
    const Json& problem = get_json_member(journal, "lastRecoveryError");
    return {{"state", "pending"}, {"clientRequestId", get_json_member(journal, "requestId")},
        {"message", problem.is_string() ? problem : Json("原任务仍在处理，已保留恢复记录；不会自动重新生成")},
        {"outcomeUnknown", false}};
}

http::Response json_response_202_if_pending(const Json& body)
{
    return http::json(get_json_str(body, "state") == "pending" ? 202 : 200, body);
}
