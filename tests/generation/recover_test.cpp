#include <gtest/gtest.h>

#include "generation/handlers.h"
#include "records/running.h"
#include "support/errors.h"
#include "support/journals.h"
#include "support/json_request.h"

namespace {

TEST(RecoverEndpoint, TellsWhatItKnowsOfARequest)
{
    JournalState state;
    const auto recover = [&](const Json& id) {
        return handle_generate_recover(state, support::make_json_request({{"clientRequestId", id}}));
    };
    EXPECT_EQ(error_of([&] { recover(5); }), "参数 clientRequestId 无效");
    EXPECT_EQ(error_of([&] { recover(std::string(201, 'a')); }), "生成任务标识无效");
    EXPECT_EQ(error_of([&] { recover("r"); }), "恢复任务不存在");
    {
        const RunningSubmission submission(state, hash_id_pair(state.user, "r"));
        const http::Response answer = recover("r");
        EXPECT_EQ(answer.status, 202);
        EXPECT_EQ(support::json_of(answer)["clientRequestId"], "r");
    }
    state.put_journal("r", {{"errors", {"额度不足"}}});
    const http::Response failed = recover("r");
    EXPECT_EQ(failed.status, 200);
    EXPECT_EQ(support::json_of(failed)["generation"]["status"], "failed");
}

}
