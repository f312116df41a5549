#include "results/interrupted.h"

#include <gtest/gtest.h>

#include "records/journals.h"

namespace {

TEST(InterruptedJournals, AreToldFromThoseThatMayStillGetTheirAnswer)
{
    const std::string rest = "。未收到图片或可查询的任务编号，请到中转后台核对原请求；不会自动重新生成。";
    const std::string& here = process_instance_id();
    const Json none = Json::array();
    const struct {
        Json journal;
        std::string reason;
    } cases[] = {
        {{{"state", "running"}, {"instance", here}}, "中转未返回有效结果" + rest},
        {{{"state", "running"}, {"instance", "x"}}, "应用已重启，原请求连接已结束" + rest},
        {{{"state", "running"}, {"instance", here}, {"outcomeUnknown", true}}, "中转未返回有效结果" + rest},
        {{{"state", "ready"}, {"outcomeUnknown", true}, {"errors", {"a", "超时"}}}, "超时" + rest},
        {{{"state", "ready"}, {"instance", "x"}}, ""},
        {{{"state", "finalized"}, {"outcomeUnknown", true}}, ""},
        {{{"state", "running"}, {"tasks", {1}}}, ""},
        {{{"state", "running"}, {"outputs", {1}}}, ""},
        {{{"state", "running"}, {"outputs", nullptr}}, ""},
    };
    for (const auto& [changes, reason] : cases) {
        Json journal{{"tasks", none}, {"outputs", none}, {"errors", none}};
        journal.update(changes);
        EXPECT_EQ(explain_interrupted_journal(journal).value_or(Interruption()).message, reason) << changes;
    }
}

}
