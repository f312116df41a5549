#include "providers/call.h"

#include <cstdlib>
#include <iostream>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/text.h"
#include "http/orders.h"
#include "providers/fetch.h"
#include "support/impatient_server.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"

namespace {

TEST(UpstreamCall, JoinsAddressesWithoutRepeatingTheVersion)
{
    const char* const cases[][3] = {
        {"https://a.b/v1/", "/v1/images", "https://a.b/v1/images"},
        {"https://a.b/v1", "/v1beta/models", "https://a.b/v1beta/models"},
        {"https://a.b/v1beta", "/v1beta/models", "https://a.b/v1beta/models"},
        {"https://a.b/x/v4", "/v1/images", "https://a.b/x/v4/images"},
        {"https://a.b/v1beta/openai", "/v1/models", "https://a.b/v1beta/openai/models"},
        {"https://a.b/video", "/v2/video", "https://a.b/video/v2/video"},
        {"https://a.b/api/v1", "/api/v1/tasks/7", "https://a.b/api/v1/tasks/7"},
        {"https://a.b/api/v1", "/v1/tasks", "https://a.b/api/v1/tasks"},
        {"https://a.b/api/v3", "/api/v3/images", "https://a.b/api/v3/images"},
        {"https://a.b/v1", "v1/token", "https://a.b/v1/v1/token"},
        {"https://a.b//", "//x", "https://a.b/x"},
        {"https://a.b", "", "https://a.b/"},
        {"https://a.b/api/minimax", "/api/minimax/v2/video", "https://a.b/api/minimax/v2/video"},
        {"https://ark.cn-beijing.volces.com/api/coding/v3", "/v1/models",
            "https://ark.cn-beijing.volces.com/api/coding/v3/models"},
        {"https://dashscope.aliyuncs.com.a.b", "/v1/models", "https://dashscope.aliyuncs.com.a.b/v1/models"},
    };
    for (const auto& [base, path, url] : cases) EXPECT_EQ(join_api_url(base, path), url);
}

/// Users type the address of a maker's services, that for clients of OpenAI, or his host alone.
TEST(UpstreamCall, FindsEachServiceOfAMakerFromAllOfHisAddresses)
{
    const struct {
        const char* host;
        std::vector<const char*> typed;
        std::vector<std::pair<const char*, const char*>> services; // our path and his
    } makers[] = {
        {"https://generativelanguage.googleapis.com", {"", "/v1", "/v1beta", "/v1beta/openai/"},
            {{"/v1/chat/completions", "/v1beta/openai/chat/completions"},
                {"/v1/videos", "/v1beta/openai/videos"},
                {"/v1beta/models/g:generateContent", "/v1beta/models/g:generateContent"}}},
        {"https://dashscope.aliyuncs.com", {"", "/v1", "/api/v1", "/compatible-mode/v1"},
            {{"/v1/responses", "/compatible-mode/v1/responses"}, {"/api/v1/tasks/7", "/api/v1/tasks/7"}}},
        {"https://dashscope-intl.aliyuncs.com", {"", "/compatible-mode/v1"},
            {{"/v1/models", "/compatible-mode/v1/models"}, {"/api/v1/tasks/7", "/api/v1/tasks/7"}}},
        {"https://dashscope-us.aliyuncs.com", {"/compatible-mode/v1"},
            {{"/api/v1/tasks/7", "/api/v1/tasks/7"}}},
        {"https://coding.dashscope.aliyuncs.com", {"", "/v1"},
            {{"/v1/chat/completions", "/v1/chat/completions"}}},
        {"https://w.cn-beijing.maas.aliyuncs.com", {"", "/api/v1", "/compatible-mode/v1"},
            {{"/v1/models", "/compatible-mode/v1/models"}, {"/api/v1/tasks/7", "/api/v1/tasks/7"}}},
        {"https://ark.cn-beijing.volces.com", {"", "/v1", "/api/v3"},
            {{"/v1/chat/completions", "/api/v3/chat/completions"},
                {"/api/v3/images/generations", "/api/v3/images/generations"}}},
        {"https://ark.ap-southeast.bytepluses.com", {"", "/api/v3"},
            {{"/v1/responses", "/api/v3/responses"}}},
        {"https://ark.eu-west.bytepluses.com", {"", "/api/v3"}, {{"/v1/responses", "/api/v3/responses"}}},
        {"https://api.minimaxi.com", {"", "/v1", "/v2"},
            {{"/v2/video_generation", "/v2/video_generation"}, {"/v1/t2a_v2", "/v1/t2a_v2"}}},
        {"https://api.minimax.io", {"", "/v1"}, {{"/v2/video_generation", "/v2/video_generation"}}},
        {"https://api.apimart.ai", {"", "/v1"}, {{"/v1/tasks/7", "/v1/tasks/7"}}},
    };
    for (const auto& [host, typed, services] : makers) {
        for (const char* address : typed) {
            for (const auto& [path, there] : services)
                EXPECT_EQ(join_api_url(std::string(host) + address, path), std::string(host) + there)
                    << address;
        }
    }
}

TEST(UpstreamCall, JudgesEveryAnswerAlike)
{
    const std::string long_text(600, 'x');
    struct Case {
        Json answer;
        std::string judgement; // the reply, or status, code and message
    };
    const Case cases[] = {
        {{{"json", {{"a", 1}, {"_billing", {{"costCents", 5}}}}}}, R"({"a":1})"},
        {{{"status", 201}, {"text", "[1]"}}, "[1]"},
        {{{"text",
             ": comment\ndata: {\"choices\":[{\"delta\":{\"content\":\"he\"}}]}\r\n\ndata: no JSON\n"
             "data:{\"choices\":[{\"delta\":{\"content\":\"llo\"}}]}\ndata: [DONE]\n"}},
            R"({"events":[{"choices":[{"delta":{}}]},{"choices":[{"delta":{}}]}],)"
            R"("streamContent":"hello"})"},
        {{{"text", "data: {\"a\":\"甲\"}"}}, R"({"events":[{"a":"甲"}],"streamContent":""})"},
        // Half an emoji, escaped, and half a character beside whole ones.
        {{{"text", R"({"a":"\\ud83d\ud83d","b":"\ud83d\ude00\ude00"})"}}, R"({"a":"\\ud83d�","b":"😀�"})"},
        {{{"base64", base64_encode("{\"a\":\"甲\xE4\xB9\"}")}}, R"({"a":"甲�"})"},
        {{{"text", R"(data: {"a":"\ud83d"})"}}, R"({"events":[{"a":"�"}],"streamContent":""})"},
        {{{"text", ""}}, "502 UPSTREAM_UNCERTAIN 上游未返回有效 JSON 或流式结果，请恢复原任务"},
        {{{"text", "<!doctype html>"}, {"headers", {{"Content-Type", "text/html; charset=utf-8"}}}},
            "502 UPSTREAM_UNCERTAIN "
            "上游返回的是网页：接口地址可能有误，请在“模型与服务”中核对"},
        {{{"text", std::string(200, '[') + std::string(200, ']')}},
            "502 UPSTREAM_UNCERTAIN 上游未返回有效 JSON 或流式结果，请恢复原任务"},
        {{{"text", "[" + replace_all(std::string(1'000'000, ' '), " ", "{},") + "0]"}},
            "502  上游响应超过大小限制"},
        {{{"json", {{"a", 1}}}, {"breaksOff", true}},
            "502 UPSTREAM_UNCERTAIN 上游响应中断，请恢复原任务，避免重复提交"},
        {{{"status", 429},
             {"json", {{"error", {{"message", "sk-secret 太多 sk-secret"}}}, {"message", "other"}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 429：[已隐藏] 太多 [已隐藏]"},
        {{{"status", 400}, {"json", {{"error", "text"}, {"message", "sk-secret" + long_text}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 400：[已隐藏]" + long_text.substr(0, 495)},
        {{{"status", 402}, {"json", {{"error", "余额不足 sk-secret"}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 402：余额不足 [已隐藏]"},
        {{{"status", 403}, {"json", {{"detail", "no credit"}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 403：no credit"},
        {{{"status", 503}, {"text", "<html>"}}, "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 503：服务暂不可用"},
        // From a proxy that gave up waiting
        {{{"status", 408}, {"text", "<html>"}}, "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 408：服务暂不可用"},
        {{{"status", 499}, {"json", {{"error", "closed"}}}},
            "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 499：closed"},
        {{{"status", 307}, {"headers", {{"Location", "https://a.b/v1"}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 307：接口地址已变更，请在“模型与服务”中改为 https://a.b/v1"},
        {{{"status", 302}, {"headers", {{"Location", "/elsewhere"}}}},
            "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 302：服务暂不可用"},
        {{{"text", ": PING\n\n: PING\r\n{\"a\":1}"}}, R"({"a":1})"},
        {{{"status", 503}, {"json", {{"error", {{"message", "无可用渠道"}, {"code", "model_not_found"}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 503：无可用渠道"},
        {{{"status", 503},
             {"json", {{"error", {{"message", "分组 a 下无可用渠道"}, {"type", "one_api_error"}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 503：分组 a 下无可用渠道"},
        {{{"status", 503}, {"json", {{"error", {{"message", "无可用渠道"}, {"code", "bad_response"}}}}}},
            "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 503：无可用渠道"},
        {{{"status", 500}, {"json", {{"error", {{"message", "no"}, {"code", "count_token_failed"}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 500：no"},
        {{{"status", 500}, {"json", {{"error", {{"message", "no"}, {"code", "get_channel_failed"}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 500：no"},
        {{{"status", 500}, {"json", {{"code", "build_request_failed"}, {"message", "size"}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 500：size"},
        {{{"status", 500}, {"json", {{"data", {{{"error", {{"message", "broken"}}}}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 500：broken"},
        {{{"status", 500},
             {"json", {{"data", {{{"error", {{"message", "broken"}}}}, {{"url", "https://a.b/c"}}}}}}},
            "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 500：broken"},
        {{{"status", 413}, {"text", "<html>"}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 413：服务不接受这么大的文件"},
        {{{"status", 503}, {"json", {{"error", {{"message", "overloaded"}, {"status", "UNAVAILABLE"}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 503：overloaded"},
        {{{"status", 500}, {"json", {{"error", {{"message", "no"}, {"code", "model_not_found"}}}}}},
            "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 500：no"},
        {{{"status", 422}, {"json", {{"detail", {{{"type", "multiple_of"}, {"msg", "a multiple of 16"}}}}}}},
            "400 UPSTREAM_REJECTED AI 接口 HTTP 422：a multiple of 16"},
    };
    support::AiServices services;
    const UpstreamRoute route = make_route(services.origin());
    for (const Case& a : cases) {
        services.answer(a.answer);
        std::string judgement;
        const std::string refusal = refusal_of([&] {
            judgement
                = json_value_to_string(post_upstream_json(services.origin() + "/order", Json(1), route));
        });
        EXPECT_EQ(judgement + refusal, a.judgement);
    }
    // Redirects are not followed: they would send the order again.
    EXPECT_EQ(services.requests().size(), std::size(cases));
}

TEST(UpstreamCall, TakesWholeAnswersThatLackTheirEndOrComeCompressed)
{
    // {"a":"xxx…"}, 300 times "x", as `gzip` packs a file.
    const std::string packed = "H4sICAAAAAAC/2EuanNvbgCrVkpUslKqGAVEA6VaAHlKYs80AQAA";
    const std::string unpacked = R"({"a":")" + std::string(300, 'x') + "\"}";
    const std::string interrupted = "502 UPSTREAM_UNCERTAIN 上游响应中断，请恢复原任务，避免重复提交";
    const std::pair<Json, std::string> cases[] = {
        {{{"text", "data: {\"a\":1}\n\ndata: [DONE]\n\n"}, {"breaksOff", true}},
            R"({"events":[{"a":1}],"streamContent":""})"},
        {{{"text", "data: {\"a\":1}\n\n"}, {"breaksOff", true}}, interrupted},
        {{{"base64", packed}, {"headers", {{"Content-Encoding", "aws-chunked"}}}}, unpacked},
        {{{"base64", packed.substr(0, 40)}}, interrupted},
    };
    support::AiServices services;
    const UpstreamRoute route = make_route(services.origin());
    for (const auto& [answer, judgement] : cases) {
        services.answer(answer);
        std::string reply;
        const std::string refusal = refusal_of(
            [&] { reply = json_value_to_string(post_upstream_json(route.base, Json(1), route)); });
        EXPECT_EQ(reply + refusal, judgement);
    }
    services.answer({{"base64", packed}, {"times", 2}});
    EXPECT_EQ(fetch_result_bytes(services.origin() + "/a", unpacked.size()), unpacked);
    EXPECT_EQ(refusal_of([&] { fetch_result_bytes(services.origin() + "/a", unpacked.size() - 1); }),
        "502  结果文件超过大小限制");
}

TEST(UpstreamCall, ThatWasNeverSentIsARefusal)
{
    for (const char* address : {"http://127.0.0.1:1", "http://nobody.invalid"}) {
        const UpstreamRoute route = make_route(address);
        EXPECT_EQ(refusal_of([&] { post_upstream_json(route.base, Json(1), route); }),
            "400 UPSTREAM_REJECTED 无法连接 AI 服务，此次未发送收费请求，请检查网络和接口地址");
        EXPECT_EQ(refusal_of([&] { get_upstream_json(route.base, route); }),
            "502  任务暂时无法查询，请稍后恢复原任务");
    }
}

/// Whoever opens the program again would else look for a fault of his network.
TEST(UpstreamCall, ThatTheEndingProgramKeepsBackSaysSo)
{
    const auto order_at_the_end = [] {
        http::stop_orders();
        const UpstreamRoute route = make_route("http://127.0.0.1:1");
        std::cerr << refusal_of([&] { post_upstream_json(route.base, Json(1), route); });
        std::_Exit(0);
    };
    EXPECT_EXIT(order_at_the_end(), testing::ExitedWithCode(0),
        "400 UPSTREAM_REJECTED 程序已关闭，此次未发送收费请求");
}

TEST(UpstreamCall, ThatGetsAnAnswerWithoutAHeadWasSent)
{
    support::Listener server([](int client) {
        char request[4096];
        ::recv(client, request, sizeof request, 0);
        ::send(client, "{}", 2, MSG_NOSIGNAL);
    });
    const UpstreamRoute route = make_route(server.url);
    EXPECT_EQ(refusal_of([&] { post_upstream_json(route.base, Json(1), route); }),
        "502 UPSTREAM_UNCERTAIN AI 服务连接失败或超时，请恢复原任务，避免重复提交");
}

/// As after a change of network: the connection is there, but nothing comes through it any more.
TEST(UpstreamCall, AsksOnANewConnectionWhereTheOldOneIsSilent)
{
    support::Listener server([connections = 0](int client) mutable {
        char request[4096];
        ::recv(client, request, sizeof request, 0);
        support::Listener::answer(client, "{}");
        if (++connections > 1) return;
        while (::recv(client, request, sizeof request, 0) > 0) { }
    });
    const ApiError unanswered(502, "silent");
    EXPECT_EQ(send_upstream({.url = server.url}, unanswered).body, "{}");
    EXPECT_EQ(send_upstream({.url = server.url, .silence = std::chrono::seconds(1)}, unanswered).body, "{}");
}

TEST(UpstreamCall, OnlyHostedServicesReportCharges)
{
    UpstreamRoute route = make_route("");
    const auto billing_of = [&](http::Headers headers) {
        return read_upstream_response({200, std::move(headers), R"({"_billing":{"costCents":9}})", ""}, route)
            .value("_billing", Json());
    };
    const http::Headers headers{{"X-Lumetra-Ledger-Id", "+7"}, {"X-Lumetra-Cost-Cents", "3"}};
    EXPECT_EQ(billing_of(headers), nullptr);
    route.hosted = true;
    EXPECT_EQ(billing_of(headers), Json({{"ledgerTxId", "7"}, {"costCents", 3}}));
    EXPECT_EQ(billing_of({{"X-Lumetra-Ledger-Id", "7"}, {"X-Lumetra-Cost-Cents", "3"},
                  {"X-Lumetra-Cost-Points", "0"}}),
        Json({{"ledgerTxId", "7"}, {"costPoints", 0}}));
    EXPECT_EQ(billing_of({{"X-Lumetra-Ledger-Id", "-7"}, {"X-Lumetra-Cost-Cents", "3"}}), nullptr);
    EXPECT_EQ(refusal_of([&] { read_upstream_response({402, {}, "{}", ""}, route); }),
        "402 UPSTREAM_REJECTED AI 接口 HTTP 402：服务暂不可用");
}

/// A tunnel says "404" with a page of its own, too, when it has lost the service behind it.
TEST(UpstreamCall, ThatLosesItsServiceMayHaveBeenTaken)
{
    const UpstreamRoute route = make_route("");
    const auto judge = [&](std::string body, int seconds) {
        return refusal_of([&] {
            read_upstream_response(
                {.status = 404, .body = body, .silence = std::chrono::seconds(seconds)}, route);
        });
    };
    EXPECT_EQ(judge("<html>", 0), "400 UPSTREAM_REJECTED AI 接口 HTTP 404：服务没有这个接口，请核对接口地址");
    EXPECT_EQ(judge("<html>", 40), "502 UPSTREAM_UNCERTAIN AI 接口 HTTP 404：服务暂不可用");
    EXPECT_EQ(
        judge(R"({"error":"no such model"})", 40), "400 UPSTREAM_REJECTED AI 接口 HTTP 404：no such model");
}

TEST(UpstreamCall, OrdersNeverTravelOnAUsedConnection)
{
    support::ImpatientServer server;
    const UpstreamRoute route = make_route(server.url());
    get_upstream_json(route.base, route);
    // On the idle connection this would get no answer, and the client would send it a second time.
    post_upstream_json(route.base, Json(1), route);
    EXPECT_EQ(server.orders, 1);
}

}
