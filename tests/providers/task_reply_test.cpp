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
            "内容未通过审核"},
        {R"({"status":"failed","errors":[{"code":"x","message":"坏"}]})", std::nullopt, "failed", true, "坏"},
        {R"({"data":{"id":"a","status":"succeeded"}})", "a", "succeeded", false, no_text},
        {R"({"id":7,"task":{"status":"moderated"}})", std::nullopt, "moderated", false, "内容未通过审核"},
        {R"({"id":"","base_resp":{"status_code":1004,"status_msg":"key sk-secret"},"status":"Success"})",
            std::nullopt, "success", true, "key [已隐藏]"},
        {R"({"base_resp":{"status_code":0}})", std::nullopt, "", false, no_text},
        {R"({"base_resp":{"status_code":1.0}})", std::nullopt, "", false, no_text},
        {R"({"error":{"message":"一"},"message":"二"})", std::nullopt, "", false, "一"},
        {R"({"code":"success","message":"","data":{"task_id":"a","status":"FAILURE","fail_reason":"坏"}})",
            "a", "failure", true, "坏"},
        {R"({"task":{"id":"a","status":"expired","error":{"message":"迟"}}})", std::nullopt, "expired", true,
            "迟"},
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
        {"openai-chat-completions-video-stream",
            R"({"id":"t","status":"queued","error":{"code":"","message":""}})", "", "t"},
        {"openai-chat-completions-video-stream", R"({"id":"t","error":{"code":0,"type":"x"}})", "", "t"},
        {"openai-chat-completions-video-stream", R"({"id":"t","error":{"code":7}})", "上游任务失败", "t"},
        {"openai-chat-completions-video-stream",
            R"({"events":[{"choices":[{"delta":{"reasoning_content":"进度: 40%\n"}}]},
                {"choices":[{"delta":{"reasoning_content":"❌ 生成失败: 已拦截"}}]}],"streamContent":""})",
            "❌ 生成失败: 已拦截"},
        {"minimax-h3-image", R"({"data":[{"error":{"code":"1027","message":"held back"}}]})", "held back"},
        {"google-v1beta-image", R"({"promptFeedback":{"blockReason":"BLOCKLIST"}})",
            "提示词未通过审核（BLOCKLIST）"},
        {"google-v1beta-image",
            R"({"candidates":[{"finishReason":"IMAGE_SAFETY","finishMessage":"no sk-secret"}]})",
            "图片未通过审核或没有生成（IMAGE_SAFETY）：no [已隐藏]"},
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
        EXPECT_EQ(extract_words_for_result(route, reply), words) << text;
    }
}

TEST(TaskReply, TellsWhatAServiceSaysInAnAnswerThatBringsNothing)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"code":1001,"message":"账户余额不足 sk-secret","data":null})", "账户余额不足 [已隐藏]"},
        {R"({"success":false,"msg":"已停用"})", "已停用"},
        {R"({"detail":"no credit"})", "no credit"},
        {R"({"code":0,"message":"success","data":null})", ""},
        {R"({"success":true,"message":"ok"})", ""},
        {"{}", ""},
    };
    for (const auto& [text, words] : cases)
        EXPECT_EQ(extract_unclear_words(make_route(""), parse_json(text)), words) << text;
}

TEST(MissingOutputs, AreInDoubtOnceTheTaskHasEnded)
{
    const std::string over = "任务已结束，但没有返回结果";
    const struct {
        const char* protocol;
        const char* reply;
        std::string failure;
        std::string doubt;
    } cases[] = {
        {"bfl-flux2-image", R"({"status":"Ready"})", "", over + "，请到服务后台核对"},
        {"bfl-flux2-image", R"({"status":"Ready","message":"no image for sk-secret"})", "",
            over + "：no image for [已隐藏]"},
        {"bfl-flux2-image", R"({"status":"Pending"})", "", ""},
        {"bfl-flux2-image", R"({"status":"Request Moderated"})", "内容未通过审核", ""},
        {"google-interactions-image",
            R"({"status":"completed","steps":[{"type":"model_output","content":[{"type":"text","text":"不画"}]}]})",
            "", over + "：不画"},
        {"google-interactions-image", R"({"status":"in_progress"})", "", ""},
        {"google-interactions-image", R"({"status":"queued","error":{"message":"no"}})", "no", ""},
        {"dashscope-native-image", R"({"output":{"task_status":"UNKNOWN"}})", "",
            over + "，请到服务后台核对"},
        {"dashscope-native-image", R"({"output":{"task_status":"RUNNING"}})", "", ""},
        {"dashscope-native-image", R"({"code":"Throttling","message":"slow"})", "slow", ""},
        {"dashscope-image-edit",
            R"({"output":{"task_status":"SUCCEEDED","results":[{"code":"InternalError","message":"broken"}]}})",
            "broken", ""},
        {"openai-chat-completions-video-stream", R"({"code":"success","data":{"status":"SUCCESS"}})", "",
            over + "，请到服务后台核对"},
        {"openai-chat-completions-video-stream", R"({"status":"unknown","error":{"message":"busy"}})", "",
            ""},
    };
    for (const auto& [protocol, text, failure, doubt] : cases) {
        const UpstreamRoute route = make_route("https://a.test", {{"protocol", protocol}});
        const Json reply = parse_json(text);
        EXPECT_EQ(explain_failed_task(route, reply).value_or(""), failure) << protocol << text;
        if (!failure.empty()) continue;
        EXPECT_EQ(explain_missing_output(route, reply).value_or(""), doubt) << protocol << text;
    }
}

}
