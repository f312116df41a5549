#include <chrono>
#include <condition_variable>
#include <mutex>

#include "settings_api.h"
#include "support/listener.h"
#include "support/local_server.h"

namespace {

/// A gateway that answers every request in the same way.
struct Gateway {
    std::string origin() const { return server.url(""); }

    http::Response answer = http::json(200, {{"data", Json::array()}});
    std::string path;
    http::Headers headers;
    support::LocalServer server{[this](http::Request& request) {
        path = request.path();
        headers = request.headers();
        return answer;
    }};
};

struct Probe : SettingsApi {
    Probe() { put_settings(Json({{"connections", {connection}}}).dump()); }

    Json test(const std::string& id, const Json& body = nullptr)
    {
        const Json verdict = send("POST", "admin/v2/connections/" + id + "/test", body);
        EXPECT_TRUE(as_unsigned(verdict["latencyMs"]));
        EXPECT_EQ(get_json_str(verdict, "checkedAt").size(), 24u);
        return verdict;
    }

    const http::Response web_page = http::bytes(200, "text/html; charset=utf-8", "<!doctype html>");
    const std::string models_path = "admin/v2/connections/c/models";
    Gateway gateway;
    Json connection = {{"id", "c"}, {"name", "c"}, {"baseUrl", gateway.origin() + "/v1/chat/completions#"},
        {"apiKey", "stored-key"}, {"authMode", "x-api-key"}, {"enabled", true}};
};

TEST_F(Probe, GradesTheStatus)
{
    struct Case {
        int status;
        bool ok, warning;
        std::string message;
    };
    const Case cases[] = {
        {204, true, false, "连接正常，鉴权通过（HTTP 204）"},
        {302, false, false, "网关返回异常状态（HTTP 302），请检查服务地址与可用性"},
        {403, false, false, "鉴权失败（HTTP 403），请检查 API Key 或鉴权方式"},
        {404, true, true,
            "网关可达，但没有模型列表（HTTP "
            "404）：地址可能有误，请核对；若该服务不提供模型列表，可忽略此提示"},
        {429, true, true, "网关可达，但未开放 /v1/models 或触发限流（HTTP 429），不影响实际调用"},
        {500, false, false, "网关返回异常状态（HTTP 500），请检查服务地址与可用性"},
    };
    for (const Case& c : cases) {
        gateway.answer = http::text(c.status, "");
        gateway.answer.headers.add("location", gateway.origin());
        const Json verdict = test("c");
        EXPECT_EQ(verdict["ok"], c.ok);
        EXPECT_EQ(verdict.contains("warning"), c.warning);
        EXPECT_EQ(verdict["status"], c.status);
        EXPECT_EQ(verdict["message"], c.message);
    }
    EXPECT_EQ(gateway.path, "/v1/models");
    EXPECT_EQ(gateway.headers.get("x-api-key"), "stored-key");

    gateway.answer = web_page;
    const Json website = test("c");
    EXPECT_EQ(website["warning"], true);
    EXPECT_EQ(website["message"],
        "网关返回的是网页，不是模型列表（HTTP "
        "200）：地址可能有误，请核对；若该服务不提供模型列表，可忽略此提示");
}

TEST_F(Probe, TriesWhatIsNotSavedYet)
{
    EXPECT_EQ(test("c", {{"apiKey", "typed"}, {"authMode", nullptr}})["ok"], true);
    EXPECT_EQ(gateway.headers.get("authorization"), "Bearer typed");
    EXPECT_EQ(test("c", {{"apiKey", "\u200B Bearer copied\uFEFF"}, {"authMode", "bearer"}})["ok"], true);
    EXPECT_EQ(gateway.headers.get("authorization"), "Bearer copied");
    const Json own_header{
        {"apiKey", "Bearer own"}, {"authMode", "custom-header"}, {"authHeaderName", "Authorization"}};
    EXPECT_EQ(test("c", own_header)["ok"], true);
    EXPECT_EQ(gateway.headers.get("authorization"), "Bearer own");
    EXPECT_EQ(test("draft", {{"connectionId", " c "}, {"apiKey", " "}})["ok"], true);
    EXPECT_EQ(gateway.headers.get("x-api-key"), "stored-key");
    EXPECT_EQ(settings()["connections"][0], connection);

    const std::pair<Json, const char*> faults[] = {
        {nullptr, "网关地址无效，请填写完整的 http:// 或 https:// 地址"},
        {{{"baseUrl", gateway.origin()}}, "请先填写 API Key"},
        {{{"baseUrl", gateway.origin()}, {"apiKey", "https://x"}},
            "密钥栏中填写了网址，请改为该站签发的 API Key"},
        {{{"baseUrl", gateway.origin()}, {"apiKey", "a\nX-Other: b"}}, "API Key 格式无效"},
        {{{"baseUrl", gateway.origin()}, {"apiKey", "k"}, {"authMode", "basic"}}, "不支持的鉴权方式"},
        {{{"baseUrl", "http://127.0.0.1:1"}, {"apiKey", "k"}},
            "无法连接到网关，请检查地址是否正确或网络是否通畅"},
    };
    for (const auto& [body, message] : faults) {
        const Json verdict = test("draft", body);
        EXPECT_EQ(verdict["ok"], false);
        EXPECT_EQ(verdict["message"], message);
        EXPECT_FALSE(verdict.contains("status"));
    }
    EXPECT_EQ(
        refusal("POST", "admin/v2/connections/draft/test", {{"connectionId", "x"}}), "404 API 连接不存在");
}

TEST_F(Probe, SendsNothingOverADisabledConnection)
{
    send("PATCH", "admin/v2/connections/c", {{"enabled", false}});
    EXPECT_EQ(test("c")["disabled"], true);
    EXPECT_EQ(gateway.path, "");
    EXPECT_EQ(test("c", {{"authMode", "bearer"}})["ok"], true);
}

TEST_F(Probe, EndsWithTheHeadOfTheAnswerOrAfterItsTime)
{
    const auto read_request = [](int client) {
        char request[4096];
        ::recv(client, request, sizeof request, 0);
    };
    const support::Listener endless([&](int client) {
        read_request(client);
        const std::string_view head = "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n";
        ::send(client, head.data(), head.size(), MSG_NOSIGNAL);
        read_request(client);
    });
    const Json open = test("draft", {{"baseUrl", endless.url}, {"apiKey", "k"}});
    EXPECT_EQ(open["ok"], true);
    EXPECT_LT(open["latencyMs"], 8000);

    const support::Listener silent([&](int client) {
        read_request(client);
        read_request(client);
    });
    const Json late = test("draft", {{"baseUrl", silent.url}, {"apiKey", "k"}});
    EXPECT_EQ(late["message"], "连接超时（8 秒无响应），请检查网关地址或网络代理");
    EXPECT_LT(late["latencyMs"], 15000);
}

TEST_F(Probe, ListsTheModelsOfAGateway)
{
    const std::string longest(200, 'x');
    gateway.answer = http::json(200,
        {{"data",
            {{{"id", " a "}}, {{"id", "a"}}, {{"name", "veo3.1-pro"}}, "text", {{"id", ""}},
                {{"id", longest}}, {{"id", longest + "x"}}}}});
    EXPECT_EQ(send("POST", models_path),
        Json({{"models", {"a", "veo3.1-pro", longest}}, {"videoSeries", {{"veo3.1-pro", "video-veo"}}}}));

    Json many = Json::array();
    for (int i = 0; i < 2100; ++i) many.push_back({{"id", std::to_string(i)}});
    gateway.answer = http::json(200, {{"data", Json::object()}, {"models", many}});
    const Json answer = send("POST", models_path);
    EXPECT_EQ(answer["models"].size(), 2000u);
    EXPECT_FALSE(answer.contains("videoSeries"));

    const std::pair<http::Response, const char*> faults[] = {
        {http::text(401, ""), "400 网关获取模型失败（HTTP 401）"},
        {http::text(200, "{"), "400 模型目录不是有效 JSON"},
        {web_page, "400 网关返回的是网页，不是模型列表：接口地址可能有误，请核对"},
        {http::json(200, many), "400 网关未返回兼容的模型列表（需要 data 或 models 数组）"},
        {http::text(200, std::string((2 << 20) + 1, ' ')), "400 模型目录响应过大，已停止读取"},
    };
    for (const auto& [response, message] : faults) {
        gateway.answer = response;
        EXPECT_EQ(refusal("POST", models_path), message);
    }
    EXPECT_EQ(refusal("POST", "admin/v2/connections/draft/models"), "404 API 连接不存在");
}

}
