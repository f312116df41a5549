/*
 * Checks what recovery answers at different stages of a request, from unknown through being
 * submitted to failed, and how that answer binds a later order. The tests drive the handlers
 * against one JournalState, so a journal, a live submission guard or an earlier refusal left in it
 * decides the next answer.
 */
#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "records/jobs.h"
#include "records/running.h"
#include "support/errors.h"
#include "support/journals.h"
#include "support/json_request.h"
#include "support/refusal.h"

namespace {

TEST(RecoverEndpoint, TellsWhatItKnowsOfARequest)
{
    JournalState state;
    const auto recover = [&](const Json& id) {
        return handle_generate_recover(state, support::make_json_request({{"clientRequestId", id}}));
    };
    EXPECT_EQ(error_of([&] { recover(5); }), "参数 clientRequestId 无效");
    EXPECT_EQ(error_of([&] { recover(std::string(201, 'a')); }), "生成任务标识无效");
    EXPECT_EQ(refusal_of([&] { recover("r"); }), "404 NEVER_ORDERED 恢复任务不存在");
    {
        // The guard lives until the end of this block and stands for an order still being
        // submitted. With no journal stored yet, it alone turns the 404 above into a 202.
        const OrderingRequest submission(state, hash_id_pair(state.user, "r"));
        const http::Response answer = recover("r");
        EXPECT_EQ(answer.status, 202);
        EXPECT_EQ(support::json_of(answer)["clientRequestId"], "r");
    }
    // A journal with errors is a known outcome, so recovery answers 200 and puts the failure
    // inside the generation.
    state.put_journal("r", {{"errors", {"额度不足"}}});
    const http::Response failed = recover("r");
    EXPECT_EQ(failed.status, 200);
    EXPECT_EQ(support::json_of(failed)["generation"]["status"], "failed");
}

http::Request make_order()
{
    return support::make_request("POST", "/api/generate",
        {{"content-type", "multipart/form-data; boundary=b"}},
        "--b\r\nContent-Disposition: form-data; name=\"clientRequestId\"\r\n\r\nr\r\n--b--\r\n");
}

/// The word to stop may come before the form has been read, when there is nothing to stop yet.
TEST(GenerateEndpoint, OrdersNothingForAPageThatStopsAtOnce)
{
    JournalState state;
    const http::Request order = make_order();
    // Marks the client as gone before the handler reads the body. The cast is unchecked and relies
    // on make_request supplying a TextBody.
    static_cast<support::TextBody&>(*order.source()).gone = true;
    EXPECT_EQ(refusal_of([&] { handle_generate(state, order); }), "400  请求已取消，未提交生成");
}

/// A page that was loaded again may ask sooner than its order is worked on.
TEST(GenerateEndpoint, OrdersNothingOnceItHasSaidThatNothingWasOrdered)
{
    JournalState state;
    const http::Request question = support::make_json_request({{"clientRequestId", "r"}});
    EXPECT_EQ(
        refusal_of([&] { handle_generate_recover(state, question); }), "404 NEVER_ORDERED 恢复任务不存在");
    // The order carries the same id "r" in the same state. It must be refused, because the page
    // has already been told that nothing was ordered and may order anew.
    EXPECT_EQ(refusal_of([&] { handle_generate(state, make_order()); }), "400  请求已取消，未提交生成");
}

TEST(RecoverEndpoint, ForgetsWhatAKilledProgramHadNotSent)
{
    JournalState state;
    const Json canvas = state.put_canvas();
    const std::string id = new_uuid();
    const Json edit{{"canvasId", canvas["id"]}, {"requestId", id}, {"ownerId", state.user}};
    write_new_job_record(DataLock(state), "jobs", merge_json_values(edit, {{"status", "reserved"}}));
    // Running, but under another instance's name and with no sign that anything was sent.
    const Json unsent{{"state", "running"}, {"instance", "killed"}, {"aiCanvasId", canvas["id"]}};
    const auto recover = [&] {
        return handle_generate_recover(state, support::make_json_request({{"clientRequestId", id}}));
    };

    // Either flag means the order may have gone out, so recovery reports an unknown outcome and
    // leaves the job reserved.
    for (const Json& doubt : {Json{{"submissionStarted", true}}, Json{{"regeneration", true}}}) {
        state.put_journal(id, merge_json_values(unsent, doubt));
        EXPECT_EQ(support::json_of(recover())["outcomeUnknown"], true) << doubt;
    }
    EXPECT_EQ(reload_job_record(state, "jobs", edit)["status"], "reserved");

    // Without a flag nothing can have been sent: recovery drops the journal and fails the reserved
    // job.
    state.put_journal(id, unsent);
    EXPECT_EQ(error_of([&] { recover(); }), "恢复任务不存在");
    EXPECT_EQ(state.stored_journal(id), nullptr);
    EXPECT_EQ(reload_job_record(state, "jobs", edit)["status"], "failed");
}

}
