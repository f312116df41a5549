#include "results/interrupted.h"

#include <gtest/gtest.h>

#include "records/journals.h"
#include "support/route.h"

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
        EXPECT_EQ(explain_interrupted_journal(journal).value_or(""), reason) << changes;
    }
}

TEST(MissingOutputs, AreExplainedOnceTheTaskHasEnded)
{
    const std::string silent = "任务已结束，但没有返回图片，请检查模型和请求协议";
    const struct {
        const char* protocol;
        Json reply;
        std::string reason;
    } cases[] = {
        {"bfl-flux2-image", {{"status", "Ready"}}, silent},
        {"bfl-flux2-image", {{"status", "Ready"}, {"message", "no image for sk-secret"}},
            "no image for [已隐藏]"},
        {"bfl-flux2-image", {{"status", "Pending"}}, ""},
        {"bfl-flux2-image", {{"status", "Request Moderated"}}, "上游任务失败"},
        {"google-interactions-image", Json::object(), silent},
        {"google-interactions-image", {{"status", "in_progress"}}, ""},
        {"google-interactions-image", {{"status", "queued"}, {"error", {{"message", "no"}}}}, "no"},
        {"dashscope-native-image", {{"output", {{"task_status", "SUCCEEDED"}}}, {"message", "empty"}},
            "empty"},
        {"dashscope-native-image", {{"output", {{"task_status", "UNKNOWN"}}}}, silent},
        {"dashscope-native-image", {{"output", {{"task_status", "RUNNING"}}}}, ""},
        {"dashscope-native-image", {{"code", "Throttling"}, {"message", "slow"}}, "slow"},
        {"apimart-v1-async-image", {{"status", "failed"}, {"message", "x"}}, ""},
    };
    for (const auto& [protocol, reply, reason] : cases) {
        const UpstreamRoute route = make_route("https://a.test", {{"protocol", protocol}});
        EXPECT_EQ(explain_missing_output(route, reply).value_or(""), reason) << protocol << reply;
    }
}

}
