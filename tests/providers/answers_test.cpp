#include "providers/answers.h"

#include <gtest/gtest.h>

#include "support/route.h"

namespace {

TEST(Answers, AreReadInTheFormOfEveryProvider)
{
    struct Case {
        const char* reply;
        std::optional<std::string> id;
        bool failed;
        std::string error;
    };
    const std::string no_text = "上游任务失败";
    const Case cases[] = {
        {R"({"output":{"task_id":"a","task_status":"FAILED","message":"坏"},"id":"b","message":"other"})",
            "a", true, "坏"},
        {R"({"data":[{"task_id":"a"}],"status":"Content Moderated"})", "a", true, "内容未通过审核"},
        {R"({"status":"failed","errors":[{"code":"x","message":"坏"}]})", std::nullopt, true, "坏"},
        {R"({"data":{"id":"a","status":"succeeded"}})", "a", false, no_text},
        {R"({"id":7,"task":{"status":"moderated"}})", std::nullopt, false, "内容未通过审核"},
        {R"({"id":"","base_resp":{"status_code":1004,"status_msg":"key sk-secret"},"status":"Success"})",
            std::nullopt, true, "key [已隐藏]"},
        {R"({"base_resp":{"status_code":0}})", std::nullopt, false, no_text},
        {R"({"base_resp":{"status_code":1.0}})", std::nullopt, false, no_text},
        {R"({"error":{"message":"一"},"message":"二"})", std::nullopt, false, "一"},
        {R"({"code":"success","message":"","data":{"task_id":"a","status":"FAILURE","fail_reason":"坏"}})",
            "a", true, "坏"},
        {R"({"task":{"id":"a","status":"expired","error":{"message":"迟"}}})", std::nullopt, true, "迟"},
        {"[]", std::nullopt, false, no_text},
    };
    const UpstreamRoute route = make_route("");
    for (const auto& [text, id, failed, error] : cases) {
        Json reply = parse_json(text);
        EXPECT_EQ(extract_upstream_task_id(route, reply), id) << text;
        EXPECT_EQ(extract_upstream_error_text(reply, route), error) << text;
        EXPECT_EQ(read_task_answer(route, reply, "image").state == TaskState::failed, failed) << text;
    }
}

TEST(OrderAnswers, TellWhatBecameOfTheOrder)
{
    using enum OrderOutcome;
    const std::string nothing = "上游没有返回结果或任务编号，请核对原请求；不会自动重新提交";
    const struct {
        const char* protocol;
        const char* reply;
        OrderOutcome outcome;
        std::string text; // of a task its id
        std::string words = {};
    } cases[] = {
        {"openai-v1-images-generations", R"({"id":"t"})", task, "t"},
        {"openai-v1-images-generations", R"({"id":" ","error":{},"data":{"id":"u"}})", task, "u"},
        {"openai-v1-images-generations", R"({"id":"t","status":"queued","url":"https://a.test/preview.png"})",
            task, "t"},
        {"openai-v1-images-generations", R"({"id":"t","url":"https://a.test/b.png"})", results, ""},
        {"openai-v1-images-generations", R"({"status":"failed","url":"https://a.test/sent.png"})", refused,
            "上游任务失败"},
        {"openai-v1-images-generations", R"({"id":"t","error":"余额不足 sk-secret"})", refused,
            "余额不足 [已隐藏]"},
        {"openai-v1-images-generations", R"({"events":[{"id":"e"},{"error":{"message":"no"}}]})", refused,
            "no"},
        {"openai-chat-completions-video-stream",
            R"({"id":"t","status":"queued","error":{"code":"","message":""}})", task, "t"},
        {"openai-chat-completions-video-stream", R"({"id":"t","error":{"code":0,"type":"x"}})", task, "t"},
        {"openai-chat-completions-video-stream", R"({"id":"t","error":{"code":7}})", refused, "上游任务失败"},
        {"openai-chat-completions-video-stream",
            R"({"events":[{"choices":[{"delta":{"reasoning_content":"进度: 40%\n"}}]},
                {"choices":[{"delta":{"reasoning_content":"❌ 生成失败: 已拦截"}}]}],"streamContent":""})",
            refused, "❌ 生成失败: 已拦截"},
        {"minimax-h3-image", R"({"data":[{"error":{"code":"1027","message":"held back"}}]})", held_back,
            "held back"},
        {"google-v1beta-image", R"({"promptFeedback":{"blockReason":"BLOCKLIST"}})", held_back,
            "提示词未通过审核（BLOCKLIST）"},
        {"google-v1beta-image",
            R"({"candidates":[{"finishReason":"IMAGE_SAFETY","finishMessage":"no sk-secret"}]})", held_back,
            "图片未通过审核或没有生成（IMAGE_SAFETY）：no [已隐藏]"},
        {"minimax-h3-image", R"({"id":"t","base_resp":{"status_code":1008,"status_msg":"no money"}})",
            unavailable, "no money"},
        {"minimax-h3-image", R"({"base_resp":{"status_code":2013,"status_msg":"wrong field"}})", refused,
            "wrong field"},
        {"minimax-h3-image", R"({"base_resp":{"status_code":1001,"status_msg":"timeout"}})", unclear,
            "服务回复：timeout。" + nothing, "timeout"},
        {"openai-v1-chat-image",
            R"({"id":"chatcmpl-1","choices":[{"message":{"content":"请换一个描述 sk-secret"}}]})", words,
            "请换一个描述 [已隐藏]"},
        {"openai-v1-chat-image", R"({"id":"chatcmpl-1","task_id":"t"})", task, "t"},
        {"openai-v1-chat-image", R"({"choices":[{"message":{"content":null,"refusal":"I can't"}}]})", words,
            "I can't"},
        {"openai-v1-responses-image",
            R"({"id":"resp_1","output":[{"type":"message","content":[{"type":"output_text","text":"no"}]}]})",
            words, "no"},
        {"google-v1beta-image", R"({"candidates":[{"content":{"parts":[{"text":"sor"},{"text":"ry"}]}}]})",
            words, "sorry"},
        {"openai-chat-completions-video-stream", R"({"choices":[{"message":{"content":"好的"}}]})", unclear,
            "好的", "好的"},
        {"openai-v1-images-generations", "[]", unclear, nothing},
        {"openai-v1-images-generations", R"({"code":1001,"message":"账户余额不足 sk-secret","data":null})",
            unclear, "服务回复：账户余额不足 [已隐藏]。" + nothing, "账户余额不足 [已隐藏]"},
        {"openai-v1-images-generations", R"({"success":false,"msg":"已停用"})", unclear,
            "服务回复：已停用。" + nothing, "已停用"},
        {"openai-v1-images-generations", R"({"code":0,"message":"success","data":null})", unclear, nothing},
        {"openai-v1-images-generations", R"({"success":true,"message":"ok"})", unclear, nothing},
    };
    for (const auto& [protocol, text, outcome, told, words] : cases) {
        Json reply = parse_json(text);
        const char* const kind = std::string_view(protocol).ends_with("video-stream") ? "video" : "image";
        const OrderAnswer answer = read_order_answer(make_route("", {{"protocol", protocol}}), reply, kind);
        EXPECT_EQ(answer.outcome, outcome) << text;
        EXPECT_EQ(outcome == task ? answer.task_id : answer.text, told) << text;
        EXPECT_EQ(answer.words, words) << text;
    }
}

TEST(TaskAnswers, TellHowTheTaskStands)
{
    using enum TaskState;
    const std::string over = "任务已结束，但没有返回结果";
    const struct {
        const char* protocol;
        const char* reply;
        TaskState state;
        std::string text = {};
    } cases[] = {
        {"bfl-flux2-image", R"({"status":"Ready"})", lost, over + "，请到服务后台核对"},
        {"bfl-flux2-image", R"({"status":"Ready","message":"no image for sk-secret"})", lost,
            over + "：no image for [已隐藏]"},
        {"bfl-flux2-image", R"({"status":"Pending"})", running},
        {"bfl-flux2-image", R"({"status":"Request Moderated"})", failed, "内容未通过审核"},
        {"google-interactions-image",
            R"({"status":"completed","steps":[{"type":"model_output","content":[{"type":"text","text":"不画"}]}]})",
            lost, over + "：不画"},
        {"google-interactions-image", R"({"status":"in_progress"})", running},
        {"google-interactions-image", R"({"status":"queued","error":{"message":"no"}})", failed, "no"},
        {"dashscope-native-image", R"({"output":{"task_status":"UNKNOWN"}})", lost,
            over + "，请到服务后台核对"},
        {"dashscope-image-outpaint", R"({"output":{"task_status":"UNKNOWN"}})", lost,
            over + "，请到服务后台核对"},
        {"dashscope-native-image", R"({"output":{"task_status":"RUNNING"}})", running},
        {"dashscope-native-image", R"({"code":"Throttling","message":"slow"})", failed, "slow"},
        {"dashscope-image-edit",
            R"({"output":{"task_status":"SUCCEEDED","results":[{"code":"InternalError","message":"broken"}]}})",
            failed, "broken"},
        {"openai-chat-completions-video-stream", R"({"code":"success","data":{"status":"SUCCESS"}})", lost,
            over + "，请到服务后台核对"},
        {"openai-chat-completions-video-stream", R"({"status":"unknown","error":{"message":"busy"}})",
            running, "busy"},
        {"openai-chat-completions-video-stream", R"({"error":{"message":"busy"}})", unanswered, "busy"},
        {"minimax-v2-video-generation", R"({"base_resp":{"status_code":1002,"status_msg":"too many"}})",
            unanswered, "too many"},
        {"minimax-v2-video-generation", R"({"base_resp":{"status_code":1008,"status_msg":"no money"}})",
            unanswered, "no money"},
        {"openai-v1-images-generations", R"({"status":"running","url":"https://a.test/preview.png"})",
            running},
        {"openai-v1-images-generations", R"({"status":"failed","url":"https://a.test/a.png"})", failed,
            "上游任务失败"},
        {"openai-v1-images-generations", R"({"url":"https://a.test/a.png"})", has_results},
        {"adai-v3-async-image", R"({"state":"unlisted"})", unlisted},
    };
    for (const auto& [protocol, text, state, told] : cases) {
        const UpstreamRoute route = make_route("https://a.test", {{"protocol", protocol}});
        Json reply = parse_json(text);
        const TaskAnswer answer = read_task_answer(route, reply, "image");
        EXPECT_EQ(answer.state, state) << protocol << text;
        EXPECT_EQ(answer.text, told) << protocol << text;
    }
}

}
