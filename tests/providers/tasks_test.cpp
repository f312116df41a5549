#include <gtest/gtest.h>

#include "providers/image_protocols.h"
#include "providers/protocols.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"
#include "support/state.h"

namespace {

class Tasks : public testing::Test {
protected:
    Json ask(const Json& description, const Json& task, const char* base_path = "")
    {
        const UpstreamRoute route = make_route(services.origin() + base_path, description);
        return find_provider_protocol(route.protocol).ask(state, route, task);
    }

    support::AiServices services;
    TestState state;
};

TEST_F(Tasks, AreAskedForWhereEachProtocolHasThem)
{
    const struct {
        const char* route;
        const char* target;
        const char* base_path = "";
    } cases[] = {
        {R"({"protocol":"openai-v1-images-generations"})", "/v1/videos/a%2Fb"},
        {R"({"protocol":"unheard-of","upstreamPath":"/v1/tasks/"})", "/v1/tasks/a%2Fb", "/v1"},
        {R"({"protocol":"dashscope-native-image"})", "/api/v1/tasks/a%2Fb"},
        {R"({"protocol":"dashscope-image-inpaint"})", "/api/v1/tasks/a%2Fb", "/api/v1"},
        {R"({"protocol":"apimart-v1-async-image"})", "/v1/tasks/a%2Fb?language=zh"},
        {R"({"protocol":"google-interactions-image"})", "/v1beta/interactions/a%2Fb"},
        {R"({"protocol":"google-interactions-image"})", "/v1beta/interactions/a%2Fb", "/v1beta"},
        {R"({"protocol":"minimax-v2-video-generation"})", "/v2/query/video_generation/a%2Fb"},
        {R"({"protocol":"minimax-v2-video-generation","upstreamPath":"/own"})", "/own/query/a%2Fb"},
        {R"({"protocol":"seedance2-openai-video-stream"})", "/v1/videos/a%2Fb"},
    };
    for (const auto& [route, target, base_path] : cases) {
        services.answer({{"json", {{"status", "queued"}}}});
        EXPECT_EQ(ask(parse_json(route), {{"taskId", "a/b"}}, base_path)["status"], "queued");
        EXPECT_EQ(services.requests().back()["target"], target) << route;
    }
}

TEST_F(Tasks, OfAdaiStandInItsLists)
{
    const auto ask_for
        = [&](const char* id) { return ask({{"protocol", "adai-v3-async-image"}}, {{"taskId", id}}); };
    services.answer({{"path", "/v1/token"}, {"json", {{"success", true}, {"data", {{"token", "t"}}}}}});
    const Json done = {{"taskId", "done"},
        {"TaskProgressInfo",
            R"({"image_urls":[{"id":"7","url":"","previewPath":"upload/small.png"},"https://b.test/2.png"]})"}};
    const Json list{done, {{"taskId", "lost"}, {"taskState", -1}}, {{"taskId", "new"}, {"taskState", 1}}};
    services.answer({{"path", "/v1/get_tasks"}, {"json", {{"code", 200}, {"data", list}}}, {"times", 20}});

    services.answer({{"path", "/v3/download_image"}, {"status", 500}});
    EXPECT_EQ(ask_for("done"), parse_json(R"({"state":"completed","data":[
            {"url":"https://files.adai.invalid/upload/small.png"},{"url":"https://b.test/2.png"}]})"));
    services.answer(
        {{"path", "/v3/download_image"}, {"json", {{"data", {{{"cos_url", "upload/large.png"}}}}}}});
    EXPECT_EQ(
        ask_for("done")["data"], parse_json(R"([{"url":"https://files.adai.invalid/upload/large.png"}])"));
    EXPECT_EQ(services.requests().back()["json"], parse_json(R"({"imgIds":["7"]})"));

    put_file(state.folder / "hosts.json", R"({"adaiFileStore":"http://127.0.0.1:7"})");
    setenv("LUMETRA_PROVIDER_HOSTS", (state.folder / "hosts.json").c_str(), 1);
    services.answer({{"path", "/v3/download_image"}, {"status", 500}});
    EXPECT_EQ(ask_for("done")["data"][0]["url"], "http://127.0.0.1:7/upload/small.png");
    unsetenv("LUMETRA_PROVIDER_HOSTS");

    EXPECT_EQ(ask_for("lost")["state"], "failed");
    EXPECT_EQ(ask_for("new")["state"], "running");
    EXPECT_EQ(ask_for("unknown")["state"], "unlisted");
}

TEST_F(Tasks, OfAdaiAreAskedForWithANewTokenAfterARefusal)
{
    const auto ask_with = [&](const char* token) {
        services.answer({{"path", "/v1/token"}, {"json", {{"success", true}, {"data", {{"token", token}}}}}});
        return refusal_of([&] { ask({{"protocol", "adai-v3-async-image"}}, {{"taskId", "t"}}); });
    };
    services.answer(
        {{"path", "/v1/get_tasks"}, {"json", {{"code", 401}, {"msg", "令牌失效"}}}, {"times", 2}});
    EXPECT_EQ(ask_with("old"), "400 UPSTREAM_REJECTED 令牌失效");
    services.answer({{"path", "/v1/get_tasks"}, {"status", 401}});
    EXPECT_EQ(ask_with("older"), "400 UPSTREAM_REJECTED AI 接口 HTTP 401：服务暂不可用");
    services.answer({{"path", "/v1/get_tasks"}, {"json", {{"code", 200}}}, {"times", 2}});
    EXPECT_EQ(ask_with("new"), "");
    EXPECT_EQ(services.requests().back()["headers"]["authorization"], "Bearer new");
}

TEST(Flux2PollingAddress, IsTheConnectionsOwnWhereTheKeyMustNotGo)
{
    const struct {
        const char* base;
        const char* polling;
        std::string asked = {};
    } cases[] = {
        {"https://api.bfl.ai", "https://api.bfl.ai/v1/get_result?id=a%20b"},
        {"https://api.bfl.ai/v1", "https://api.eu2.bfl.ai/v1/get_result?id=a+b"},
        {"https://relay.test:81", "https://relay.test:81/flux/result/7"},
        {"http://127.0.0.1:81", "http://127.0.0.1:81/v1/get_result?x=1&id=a+b"},
        {"https://api.bfl.ai", "https://evilbfl.ai/v1/get_result?id=a+b",
            "https://api.bfl.ai/v1/get_result?id=a+b"},
        {"https://api.bfl.ai", "https://api.bfl.ai:81/v1/get_result?id=a+b",
            "https://api.bfl.ai/v1/get_result?id=a+b"},
        {"https://relay.test/v1", "https://api.bfl.ai/v1/get_result?id=a+b",
            "https://relay.test/v1/get_result?id=a+b"},
        {"https://relay.test", "https://me@relay.test/v1/get_result?id=a+b",
            "https://relay.test/v1/get_result?id=a+b"},
        {"https://relay.test", "", "https://relay.test/v1/get_result?id=a+b"},
    };
    for (const auto& [base, polling, asked] : cases) {
        const Json task{{"pollingUrl", polling}, {"taskId", "a b"}};
        EXPECT_EQ(resolve_flux2_polling_url(base, task), asked.empty() ? polling : asked) << polling;
    }
}

}
