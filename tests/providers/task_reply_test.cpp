#include "providers/task_reply.h"

#include <gtest/gtest.h>

#include "support/route.h"

namespace {

TEST(TaskReply, IsReadInTheFormOfEveryProvider)
{
    struct Case {
        const char* reply;
        std::optional<std::string> id;
        std::string status;
        bool failed;
        std::string error;
    };
    const std::string no_text = "上游任务失败";
    const Case cases[] = {
        {R"({"output":{"task_id":"a","task_status":"FAILED","message":"坏"},"id":"b","message":"other"})",
            "a", "failed", true, "坏"},
        {R"({"data":[{"task_id":"a"}],"status":"Content Moderated"})", "a", "content moderated", true,
            no_text},
        {R"({"data":{"id":"a","status":"succeeded"}})", "a", "succeeded", false, no_text},
        {R"({"id":7,"task":{"status":"moderated"}})", std::nullopt, "moderated", false, no_text},
        {R"({"id":"","base_resp":{"status_code":1004,"status_msg":"key sk-secret"},"status":"Success"})",
            std::nullopt, "success", true, "key [已隐藏]"},
        {R"({"base_resp":{"status_code":0}})", std::nullopt, "", false, no_text},
        {R"({"base_resp":{"status_code":1.0}})", std::nullopt, "", false, no_text},
        {R"({"error":{"message":"一"},"message":"二"})", std::nullopt, "", false, "一"},
        {"[]", std::nullopt, "", false, no_text},
    };
    const UpstreamRoute route = make_route("");
    for (const auto& [text, id, status, failed, error] : cases) {
        const Json reply = parse_json(text);
        EXPECT_EQ(extract_upstream_task_id(route, reply), id) << text;
        EXPECT_EQ(extract_upstream_task_status(reply), status) << text;
        EXPECT_EQ(is_upstream_task_failed(reply), failed) << text;
        EXPECT_EQ(extract_upstream_error_text(reply, route), error) << text;
    }
}

TEST(TaskReply, TellsOrdersThatBringNothingFromTasks)
{
    const struct {
        const char* protocol;
        const char* reply;
        std::string failure = {};
        std::string task = {};
        std::string words = {};
    } cases[] = {
        {"openai-v1-images-generations", R"({"id":"t"})", "", "t"},
        {"openai-v1-images-generations", R"({"id":" ","error":{},"data":{"id":"u"}})", "", "u"},
        {"openai-v1-images-generations", R"({"id":"t","error":"余额不足 sk-secret"})", "余额不足 [已隐藏]",
            "t"},
        {"openai-v1-images-generations", R"({"events":[{"id":"e"},{"error":{"message":"no"}}]})", "no"},
        {"minimax-h3-image", R"({"id":"t","base_resp":{"status_code":1008,"status_msg":"no money"}})",
            "no money", "t"},
        {"openai-v1-chat-image",
            R"({"id":"chatcmpl-1","choices":[{"message":{"content":"请换一个描述 sk-secret"}}]})", "", "",
            "请换一个描述 [已隐藏]"},
        {"openai-v1-chat-image", R"({"id":"chatcmpl-1","task_id":"t"})", "", "t"},
        {"openai-v1-chat-image", R"({"choices":[{"message":{"content":null,"refusal":"I can't"}}]})", "", "",
            "I can't"},
        {"openai-v1-responses-image",
            R"({"id":"resp_1","output":[{"type":"message","content":[{"type":"output_text","text":"no"}]}]})",
            "", "", "no"},
        {"google-v1beta-image", R"({"candidates":[{"content":{"parts":[{"text":"sor"},{"text":"ry"}]}}]})",
            "", "", "sorry"},
        {"openai-v1-images-generations", "[]"},
    };
    for (const auto& [protocol, text, failure, task, words] : cases) {
        const UpstreamRoute route = make_route("", {{"protocol", protocol}});
        const Json reply = parse_json(text);
        EXPECT_EQ(explain_failed_order(route, reply).value_or(""), failure) << text;
        EXPECT_EQ(extract_upstream_task_id(route, reply).value_or(""), task) << text;
        EXPECT_EQ(extract_words_for_picture(route, reply), words) << text;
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
