#include "generation/run.h"

#include <algorithm>
#include <utility>

#include "base/error.h"
#include "base/ids.h"
#include "generation/backup.h"
#include "generation/edit_inputs.h"
#include "generation/references.h"
#include "http/orders.h"
#include "providers/answers.h"
#include "providers/call.h"
#include "providers/fit_pictures.h"
#include "providers/offers.h"
#include "providers/protocols.h"
#include "providers/refusal.h"
#include "providers/relay_form.h"
#include "providers/submit.h"
#include "records/journals.h"
#include "records/make_room.h"
#include "results/download.h"
#include "store/files.h"

namespace {

constexpr std::string_view native_options[] = {
    "imageQuality", "videoQuality", "videoInputMode", "imageOperation", "layerMaxImages", "imageBackground"};

Json text_or_null(const GenerationTextFields& texts, std::string_view name)
{
    const std::string& text = form_text_field(texts, name);
    return text.empty() ? Json(nullptr) : Json(text);
}

/// What a journal says of the connection. The rest of it holds for all of them.
Json describe_route(const GenerationOrder& order)
{
    return {{"nativeProvider", build_route_snapshot(order.route, order.model_id)},
        {"unitPriceYuan", find_picture_price(order.route, form_text_field(order.texts, "resolution"))}};
}

Json build_journal(const GenerationOrder& order)
{
    const Json& model = order.route.extra;
    const std::string& aspect_ratio = form_text_field(order.texts, "aspectRatio");
    const std::string& resolution = form_text_field(order.texts, "resolution");
    const std::string& canvas_id = form_text_field(order.texts, "aiCanvasId");
    const Json& media_kind = get_json_member(model, "mediaKind");
    Json options = Json::object();
    for (const std::string_view name : native_options) options[name] = form_text_field(order.texts, name);

    Json journal = new_journal(order.user_id, order.request_id);
    journal.update({
        {"modelId", order.model_id},
        {"modelName", get_json_member(model, "label")},
        {"prompt", order.prompt},
        {"aspectRatio", aspect_ratio.empty() ? "auto" : aspect_ratio},
        {"resolution", resolution},
        {"quantity", order.quantity},
        {"unitPrice", 0},
        {"skipQuota", true},
        {"projectId", text_or_null(order.texts, "projectId")},
        {"reusedFromGenerationId", text_or_null(order.texts, "reusedFromGenerationId")},
        {"nativeSubmissionIndices", Json::array()},
        {"mediaKind", media_kind.is_string() ? media_kind : Json("image")},
        {"nativeOptions", std::move(options)},
        {"billingMode", order.route.hosted ? "hosted" : "byok"},
    });
    journal.update(describe_route(order));
    if (!canvas_id.empty()) journal["aiCanvasId"] = canvas_id;
    return journal;
}

void store_inputs(AppState& state, const std::vector<FormFilePart>& references, Json& journal)
{
    Json& inputs = journal["inputAssets"];
    if (!inputs.empty()) return; // a local edit keeps its whole source, not the crop that is sent
    for (const FormFilePart& reference : references) {
        inputs.push_back(save_uploaded_input(state, reference, inputs.size()));
    }
}

/// False when there is a journal of this request already.
bool write_first_journal(AppState& state, Json& journal)
{
    const auto path
        = resolve_journal_path(state, get_json_str(journal, "userId"), get_json_str(journal, "requestId"));
    const DataLock lock(state);
    // Only a certain "not found" counts: else the work would be ordered a second time.
    if (find_journal_facts(state, path)) return false;
    write_new_journal(lock, path, journal);
    return true;
}

/// Lets the order go out in the form of relays, with the pictures fitted to that one.
void change_form(AppState& state, GenerationOrder& order, GenerationFiles files, Json& journal)
{
    change_to_relay_form(state, order.route, journal["nativeProvider"]);
    files.mask.reset(); // the model's maker takes none either
    order.files = std::move(files);
    journal.erase("sentFrame");
    fit_pictures(order.files, order.route, journal);
}

/// Makes the pictures fit, in the form in which the order will go out.
void fit_order(AppState& state, GenerationOrder& order, const GenerationFiles& given, Json& journal)
{
    if (needs_relay_form(state, order.route, journal["nativeProvider"]))
        change_form(state, order, given, journal);
    else
        fit_pictures(order.files, order.route, journal);
}

/// Leads an order that its connection could not take to the model's next one, with that one's price, sizes
/// and limits. False when none makes the same for no more than the button named, or once `is_over` says so.
/// `refusals` tells what happened so far, and gets the price of one that is dearer.
bool change_connection(AppState& state, GenerationOrder& order, const GenerationFiles& given, Json& journal,
    std::string& refusals, const std::function<bool()>& is_over)
{
    while (!order.backups.empty() && !is_over()) {
        GenerationOrder next = order;
        next.route = std::move(next.backups.front());
        next.backups.erase(next.backups.begin());
        order.backups = next.backups;
        next.files = given;
        Json renewed = journal;
        renewed.update(describe_route(next));
        renewed.update({{"nativeSubmissionIndices", Json::array()}, {"tasks", Json::array()},
            {"mainRefusal", refusals}});
        renewed.erase("sentFrame");
        try {
            check_picture_count(next.route, given.references.size());
            fit_order(state, next, given, renewed);
            if (!makes_the_same({order, journal}, {next, renewed})) continue;
        } catch (const std::exception&) {
            continue; // what this one doesn't take, the next may
        }
        const std::string dearer = explain_dearer(renewed["unitPriceYuan"], order.agreed_price);
        if (!dearer.empty()) {
            refusals += "；" + dearer;
            continue;
        }
        if (is_over()) return false;
        journal = std::move(renewed);
        order = std::move(next);
        return true;
    }
    return false;
}

/// One request's submissions, each recorded in the journal before it is sent and after it is answered.
class Run {
public:
    /// `given` are the pictures of the order before they were made to fit.
    Run(AppState& state, GenerationOrder& order, const GenerationFiles& given, Json& journal,
        const std::function<bool()>& is_stopped)
        : state_(state)
        , order_(order)
        , route_(order.route)
        , given_(given)
        , journal_(journal)
        , is_stopped_(is_stopped)
    {
    }

    bool is_over() const { return is_stopped_() || http::are_orders_stopped(); }

    /// False when nothing more may be ordered: nobody knows what became of this submission, it was not sent,
    /// or the next one would be refused as well.
    bool submit(std::uint64_t index)
    {
        route_.request_id = get_json_str(journal_, "key") + ":" + std::to_string(index);
        journal_["nativeSubmissionIndices"].push_back(index);
        journal_["submissionStarted"] = true;
        // The order takes the task's id from here: the task can be asked for even if the answer is lost.
        if (find_provider_protocol(route_.protocol).is_told_task_id) add_task(index, new_uuid());
        try {
            require_room_for_order(state_);
            write_generation_journal(state_, journal_);
        } catch (const InternalError& error) {
            note_failure(index, error.full_text(), true);
            return false;
        }

        Json reply;
        try {
            reply = order();
        } catch (const ContentRefusal& error) {
            note_failure(index, error.message(), true);
            return has_results();
        } catch (const TooLarge& error) {
            const char* const help
                = order_.files.references.empty() ? "" : "，请在“模型与服务”中调低该连接的“单图压缩阈值”";
            note_failure(index, error.message() + help, true);
            return false;
        } catch (const Unavailable& error) {
            return note_unavailable(index, error.message());
        } catch (const UnclearFailure& error) {
            return note_unknown(index, error.message(), error.message());
        } catch (const ApiError& error) {
            return note_failure(index, error.message(), error.code() == error_code::upstream_rejected);
        } catch (const std::exception& error) {
            return note_failure(index, describe_error(error), false);
        }
        return take(index, std::move(reply));
    }

private:
    /// Once a picture has arrived, the words of the order are allowed.
    bool has_results() const { return !journal_["outputs"].empty(); }

    /// The reply to one submission, which goes out in the form of relays if need be.
    Json order()
    {
        try {
            return submit_generation_upstream(order_.files, state_, route_, journal_);
        } catch (const MissingPath&) {
            if (!find_provider_protocol(route_.protocol).order_by_relay) throw;
        }
        const UpstreamRoute maker = route_;
        // Nobody has got that order. The next one stands in the journal before it goes out, too.
        before_order([&] {
            if (is_stopped_()) throw ApiError(400, "请求已取消，未提交生成");
            change_form(state_, order_, given_, journal_);
            write_generation_journal(state_, journal_);
        });
        Json reply = submit_generation_upstream(order_.files, state_, route_, journal_);
        remember_relay_form(state_, maker);
        return reply;
    }

    std::string with_refusals(const std::string& message) const
    {
        return refusals_.empty() ? message : refusals_ + "；备用 API：" + message;
    }

    void save() { save_generation_journal(state_, journal_); }

    Json& add_task(std::uint64_t index, std::string task_id)
    {
        Json& tasks = journal_["tasks"];
        const auto old = std::remove_if(
            tasks.begin(), tasks.end(), [&](const Json& task) { return task["index"] == index; });
        tasks.erase(old, tasks.end());
        tasks.push_back({{"index", index}, {"taskId", std::move(task_id)},
            {"relayId", make_optional_json_string(route_.connection_id)},
            {"nativeProvider", journal_["nativeProvider"]}});
        return tasks.back();
    }

    bool note_failure(std::uint64_t index, const std::string& message, bool refused)
    {
        journal_["errors"].push_back(with_refusals(message));
        refusals_.clear();
        journal_["outcomeUnknown"] = !refused;
        for (Json& task : journal_["tasks"]) {
            if (refused && task["index"] == index) task["state"] = "failed";
        }
        save();
        return refused;
    }

    /// Another connection may take the order. Later ones stay where the first has gone: results are fetched
    /// with the key of one connection.
    bool note_unavailable(std::uint64_t index, const std::string& message)
    {
        refusals_ = with_refusals(message);
        const bool is_first = journal_["nativeSubmissionIndices"].size() == 1;
        if (is_first
            && change_connection(state_, order_, given_, journal_, refusals_, [this] { return is_over(); })) {
            return submit(index);
        }
        return note_failure(index, std::exchange(refusals_, {}), true);
    }

    /// `words` are what the service itself said.
    bool note_unknown(std::uint64_t index, const std::string& message, const std::string& words)
    {
        journal_["serviceWords"] = words;
        return note_failure(index, message, false);
    }

    bool take(std::uint64_t index, Json reply)
    {
        merge_hosted_billing(journal_, reply);
        if (route_.hosted && get_json_member(reply, "_billing").is_object()) save();

        OrderAnswer answer = read_order_answer(route_, reply, get_json_str(journal_, "mediaKind"));
        switch (answer.outcome) {
        case OrderOutcome::results:
            take_results(index, std::move(answer.results));
            return true;
        case OrderOutcome::task:
            take_task(index, std::move(answer.task_id), reply);
            return true;
        case OrderOutcome::refused:
            return note_failure(index, answer.text, true);
        case OrderOutcome::unavailable:
            return note_unavailable(index, answer.text);
        case OrderOutcome::held_back:
            note_failure(index, answer.text, true);
            return has_results();
        case OrderOutcome::words:
            note_failure(index, answer.text, true);
            return false; // the next answer would be paid as well, and would hardly differ
        case OrderOutcome::unclear:
            break;
        }
        return note_unknown(index, answer.text, answer.words);
    }

    void take_results(std::uint64_t index, std::vector<std::string> results)
    {
        refusals_.clear();
        const std::size_t known = journal_["outputs"].size();
        note_results(state_, journal_, std::move(results), index);
        try {
            fetch_results(state_, journal_, known);
        } catch (const InternalError&) {
            // What fails is left to the recovery.
        }
    }

    void take_task(std::uint64_t index, std::string task_id, const Json& reply)
    {
        refusals_.clear();
        Json& task = add_task(index, std::move(task_id));
        if (find_provider_protocol(route_.protocol).gives_polling_url)
            task["pollingUrl"] = get_json_member(reply, "polling_url");
        save();
    }

    AppState& state_;
    GenerationOrder& order_;
    UpstreamRoute& route_; // of the order
    const GenerationFiles& given_;
    Json& journal_;
    const std::function<bool()>& is_stopped_;
    std::string refusals_; // of the connections that could not take the order; empty once one has
};

}

void run_generation(AppState& state, GenerationOrder order, const std::function<bool()>& is_stopped)
{
    require_room_for_order(state);
    Json journal = build_journal(order);
    prepare_edit_inputs(state, order, journal);
    const GenerationFiles given = order.files;
    fit_order(state, order, given, journal);
    if (is_stopped()) throw ApiError(400, "请求已取消，未提交生成");
    store_inputs(state, given.references, journal); // what is refused before leaves no picture behind
    if (!write_first_journal(state, journal)) return;

    order.agreed_price = journal["unitPriceYuan"];
    Run run(state, order, given, journal, is_stopped);
    for (std::uint64_t index = 0; index < order.quantity; ++index) {
        if (index > 0 && run.is_over()) break;
        if (!run.submit(index)) break;
    }
    journal["state"] = "ready";
    save_generation_journal(state, journal);
}
