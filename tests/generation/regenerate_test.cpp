/*
 * Exercises ordering a 2K version of a finished 768p video, from the check that finds the source
 * task to the journal that records the new order. A local service plays the upstream and counts
 * the requests, which shows whether an order was really sent or answered from the journal. The
 * main rule under test is that an order which may have reached the upstream is not sent a second
 * time.
 */
#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "generation/regeneration.h"
#include "records/running.h"
#include "support/journals.h"
#include "support/json_request.h"
#include "support/models.h"
#include "support/refusal.h"
#include "support/server.h"

namespace {

using namespace std::chrono_literals;

// Builds a journal and a matching work in memory. Tests of the eligibility check alone use them
// directly, while tests that go through the handlers must call store() first and save later
// changes to the source themselves.
class Regeneration : public testing::Test {
protected:
    Regeneration()
    {
        // Two tasks share index 0: the failed "dead" must be passed over in favour of "t0". The
        // cost, ledger and error fields are there to show that a new order does not inherit them.
        source = state.make_journal("r",
            {{"generationId", generation}, {"modelId", "h3"}, {"state", "finalized"}, {"historySaved", true},
                {"mediaKind", "video"},
                {"nativeOptions", {{"videoQuality", "768p"}, {"videoInputMode", "frames"}}}, {"costCents", 5},
                {"ledgerTxId", "1"}, {"lastRecoveryError", "old"},
                {"tasks",
                    {{{"index", 0}, {"taskId", "dead"}, {"state", "failed"}},
                        {{"index", 0}, {"taskId", "t0"}}}},
                {"outputs", {{{"index", 0}, {"savedAsset", Json::object()}}}}});
        work = {{"id", generation}, {"userId", state.user}, {"modelId", "h3"}};
        // The input takes sortOrder 0, so the video at sortOrder 1 belongs to output index 0 of
        // the journal.
        work["assets"] = {{{"id", video}, {"generationId", generation}, {"kind", "output"},
                              {"mimeType", "video/mp4"}, {"sortOrder", 1}},
            {{"id", "i"}, {"generationId", generation}, {"kind", "input"}, {"mimeType", "image/png"},
                {"filePath", "uploads/a.png"}, {"sortOrder", 0}}};
    }

    /// Puts the video into the history, with its model led to the stand-in.
    void store()
    {
        // The input needs a real file, since ordering makes its own copy of it.
        save_work_file(state, "uploads/a.png", "an input");
        Json record = work;
        // The history takes the assets as a separate list, so the record goes in without them.
        record.erase("assets");
        state.put_history(Json::array({record}), work["assets"]);
        save_generation_journal(state, source);
        // Held from the load to the save, so that no other holder of the lock can change the
        // document in between.
        const DataLock lock(state);
        Json document = *load_app_data(lock);
        document["apiSettingsV2"]
            = make_model_settings(services.origin(), {{"h3", "minimax-v2-video-generation"}});
        save_app_data(lock, std::move(document));
    }

    std::optional<std::string> find_task(TimePoint now = std::chrono::system_clock::now()) const
    {
        return read_h3_regeneration_source(work, source, video, now);
    }

    Json status()
    {
        return support::json_of(handle_regenerate_status(
            state, support::make_request("GET", "/?generationId=" + generation + "&assetId=" + video)));
    }

    http::Response order()
    {
        return handle_regenerate_submit(
            state, support::make_json_request({{"generationId", generation}, {"assetId", video}}));
    }

    std::string refusal()
    {
        return refusal_of([&] { order(); });
    }

    JournalState state;
    support::AiServices services;
    const std::string generation = new_uuid(), video = new_uuid();
    // Must equal the id the handler derives from the two ids, as the tests look up the journal by
    // it. It has to stay below them, because members are initialised in the order of declaration.
    const std::string request_id = "h3-2k:" + generation + ":" + video;
    Json source, work;
};

TEST_F(Regeneration, IsOfferedForSevenDaysAfterA768pVideo)
{
    const TimePoint submitted = *parse_rfc3339(get_json_str(source, "submittedAt"));
    // The window includes its last moment: exactly seven days still passes and one millisecond
    // more does not. A time before the submission is refused too.
    EXPECT_EQ(find_task(submitted + 7 * 24h), "t0");
    EXPECT_FALSE(find_task(submitted + 7 * 24h + 1ms));
    EXPECT_FALSE(find_task(submitted - 1s));

    const Json sound = source;
    // Each change is applied to a fresh copy of the sound journal, so one fault alone must be
    // enough to refuse.
    for (const Json& change : {Json{{"state", "ready"}}, Json{{"regeneration", true}}, Json{{"userId", "x"}},
             Json{{"nativeOptions", {{"videoQuality", "768P "}}}}, Json{{"outputs", Json::array()}},
             Json{{"tasks", Json::array()}}, Json{{"legacyOutputTaskIds", {""}}},
             Json{{"nativeProvider", {{"protocol", "openai-chat-completions-video-stream"}}}}}) {
        source = sound;
        source.update(change);
        EXPECT_FALSE(find_task()) << change;
    }
    source = sound;
    // A legacy list goes before the tasks: "old" is found although "t0" is still there.
    source["legacyOutputTaskIds"] = {"old"};
    EXPECT_EQ(find_task(), "old");
    // At sortOrder 2 the video no longer matches the single output, which has index 0.
    work["assets"][0]["sortOrder"] = 2;
    EXPECT_FALSE(find_task());
}

TEST_F(Regeneration, IsOrderedOnce)
{
    store();
    EXPECT_EQ(status()["state"], "ready");
    EXPECT_EQ(status()["eligible"], true);
    // One answer is enough: the second order below finds the journal and reports it as pending
    // without asking the upstream.
    services.answer({{"json", {{"task_id", "new"}}}});
    const http::Response ordered = order();
    EXPECT_EQ(ordered.status, 202);
    EXPECT_EQ(support::json_of(ordered)["clientRequestId"], request_id);
    EXPECT_EQ(support::json_of(order())["state"], "pending");
    const Json requests = services.requests();
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_EQ(requests[0]["target"], "/v2/video_regeneration");
    EXPECT_EQ(requests[0]["json"]["source_task_id"], "t0");

    const Json journal = state.stored_journal(request_id);
    EXPECT_EQ(journal["tasks"][0]["taskId"], "new");
    // The quality is replaced, while the other options of the source are carried over.
    EXPECT_EQ(journal["nativeOptions"], (Json{{"videoQuality", "2K"}, {"videoInputMode", "frames"}}));
    EXPECT_NE(journal["generationId"], generation);
    // The new order keeps its own copy of the input under another path, with the same content.
    EXPECT_NE(journal["inputAssets"][0]["filePath"], "uploads/a.png");
    EXPECT_EQ(read_asset_file(state, get_json_str(journal["inputAssets"][0], "filePath")), "an input");
    for (const char* key : {"costCents", "ledgerTxId", "lastRecoveryError"})
        EXPECT_FALSE(journal.contains(key));
    EXPECT_EQ(status()["state"], "pending");
}

TEST_F(Regeneration, IsOrderedAgainOnlyAfterACertainRefusal)
{
    store();
    // A 422 without a task id is a certain refusal, so another try is allowed. The key in the
    // upstream's message must be masked before it is shown.
    services.answer({{"status", 422}, {"json", {{"message", "no balance for sk-secret"}}}});
    EXPECT_EQ(refusal(), "400 UPSTREAM_REJECTED 2K 再生成失败（422）：no balance for [已隐藏]");
    EXPECT_EQ(status()["retryAllowed"], true);
    const Json first = state.stored_journal(request_id);
    const auto recover = [&] {
        return handle_generate_recover(state, support::make_json_request({{"clientRequestId", request_id}}));
    };
    EXPECT_EQ(recover().status, 409);
    EXPECT_EQ(support::json_of(recover())["retryAllowed"], true);

    // The same status, but with a task id: a task may exist after all, so the outcome counts as
    // uncertain and ends the retries.
    services.answer({{"status", 422}, {"json", {{"task_id", "perhaps"}}}});
    EXPECT_EQ(refusal(), "502 UPSTREAM_UNCERTAIN 2K 再生成失败（422）：上游任务失败");
    const Json second = state.stored_journal(request_id);
    // The second try keeps the generation id of the first and raises the attempt number.
    EXPECT_EQ(second["generationId"], first["generationId"]);
    EXPECT_EQ(second["nativeRegenerationAttempt"], 2);
    // This third order is refused from the journal, which is why the upstream has still seen two
    // requests.
    EXPECT_EQ(refusal(), "409  2K 再生成失败（422）：上游任务失败");
    EXPECT_EQ(services.requests().size(), 2u);
    EXPECT_EQ(status()["state"], "error");
}

TEST_F(Regeneration, AnAnswerThatTellsNothingIsNeverRepeated)
{
    // Replies that neither name a task nor clearly refuse one: an unreadable error page, a success
    // without an id, and a broken connection.
    const struct {
        Json answer;
        std::string refusal;
    } cases[] = {
        {{{"status", 503}, {"text", "<html>"}},
            "502 UPSTREAM_UNCERTAIN 上游再生成响应无法识别；请核对上游任务，勿重复提交"},
        {{{"json", {{"ok", true}}}}, "409  再生成未返回任务编号，为避免重复扣费，请核对上游原请求"},
        {{{"text", ""}, {"breaksOff", true}},
            "502 UPSTREAM_UNCERTAIN 上游响应中断，请恢复原任务，避免重复提交"},
    };
    store();
    for (const auto& [answer, text] : cases) {
        // The journal of the previous case would otherwise refuse this order before the next
        // answer was used.
        std::filesystem::remove(resolve_journal_path(state, state.user, request_id));
        services.answer(answer);
        EXPECT_EQ(refusal(), text);
        EXPECT_EQ(state.stored_journal(request_id)["outcomeUnknown"], true);
        // Ordering again is refused from the journal; the count after the loop confirms that
        // nothing more was sent.
        EXPECT_TRUE(refusal().starts_with("409  "));
    }
    EXPECT_EQ(services.requests().size(), std::size(cases));

    Json journal = state.stored_journal(request_id);
    // With no stored error, the age of the journal decides: after 119 seconds the status is still
    // silent, after 121 it reports the missing task id.
    journal.erase("submissionError");
    journal["updatedAt"] = format_utc_rfc3339_millis(std::chrono::system_clock::now() - 119s);
    save_generation_journal(state, journal);
    EXPECT_EQ(status()["error"], nullptr);
    journal["updatedAt"] = format_utc_rfc3339_millis(std::chrono::system_clock::now() - 121s);
    save_generation_journal(state, journal);
    EXPECT_EQ(status()["error"], "未取得上游任务编号。为避免重复扣费，请核对上游任务");
}

TEST_F(Regeneration, IsRefusedBeforeAnythingIsSent)
{
    // An input of an unsupported type stops the order before sending, so trying again stays
    // allowed.
    work["assets"][1]["mimeType"] = "image/bmp";
    store();
    EXPECT_EQ(refusal(), "400  不支持的素材格式");
    EXPECT_EQ(status()["retryAllowed"], true);
    source["state"] = "ready";
    save_generation_journal(state, source);
    EXPECT_EQ(refusal(), "400  此视频不符合 2K 再生成条件：需要有效的原 H3 768P 任务记录");
    {
        // Another order holds the guard for this id. The answer is pending although the stored
        // source is still unfit, so the guard is looked at before the eligibility.
        const OrderingRequest other(state, hash_id_pair(state.user, request_id));
        EXPECT_EQ(support::json_of(order())["state"], "pending");
    }
    EXPECT_EQ(services.requests().size(), 0u);
}

}
