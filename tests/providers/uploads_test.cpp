#include <gtest/gtest.h>

#include "providers/adai/login.h"
#include "providers/adai/modes.h"
#include "providers/submit.h"
#include "support/refusal.h"
#include "support/route.h"
#include "support/server.h"
#include "support/state.h"

/// Protocols that want the references uploaded before the order.

namespace {

class Uploads : public testing::Test {
protected:
    Json submit(const Json& route, Json journal)
    {
        journal["prompt"] = journal.value("prompt", "一座山");
        return submit_generation_upstream(files, state, make_route(services.origin(), route), journal);
    }

    /// The methods and targets of what has arrived.
    std::string steps()
    {
        std::string text;
        for (const Json& request : services.requests()) {
            text += request["method"].get<std::string>() + " " + request["target"].get<std::string>() + "\n";
        }
        return text;
    }

    support::AiServices services;
    TestState state;
    GenerationFiles files;
};

TEST_F(Uploads, ApimartGetsAddressesOfFiles)
{
    files.references = {make_file("A", "image/png", "a \"b\".png"), make_file("B", "image/webp", "b.webp")};
    services.answer({{"json", {{"url", "https://x/1"}}}});
    services.answer({{"json", {{"url", "https://x/2"}}}});
    services.answer({{"json", {{"data", {{{"task_id", "t"}}}}}}});
    submit({{"protocol", "apimart-v1-async-image"}, {"model", "m"}},
        {{"aspectRatio", "16:9"}, {"resolution", "2K"}});

    EXPECT_EQ(steps(), "POST /v1/uploads/images\nPOST /v1/uploads/images\nPOST /v1/images/generations\n");
    const Json requests = services.requests();
    EXPECT_EQ(requests[0]["parts"],
        parse_json(R"([{"name":"file","fileName":"a %22b%22.png","contentType":"image/png","text":"A"}])"));
    EXPECT_EQ(requests[2]["json"],
        parse_json(R"({"model":"m","prompt":"一座山","size":"16:9","resolution":"2K","n":1,
        "nsfw_check":false,"image_urls":["https://x/1","https://x/2"]})"));
}

TEST_F(Uploads, ApimartOrdersNothingWhenAnUploadFails)
{
    files.references = {make_file("A")};
    services.answer({{"json", Json::object()}});
    EXPECT_EQ(refusal_of([&] { submit({{"protocol", "apimart-v1-async-image"}}, Json::object()); }),
        "400 UPSTREAM_REJECTED 参数 url 无效");
    files.references = {make_file("A", "image/")};
    EXPECT_EQ(refusal_of([&] { submit({{"protocol", "apimart-v1-async-image"}}, Json::object()); }),
        "400 UPSTREAM_REJECTED 文件类型无效：image/");
    files.references = {make_file("A")};
    services.answer({{"status", 500}, {"json", {{"message", "busy"}}}});
    EXPECT_EQ(refusal_of([&] { submit({{"protocol", "apimart-v1-async-image"}}, Json::object()); }),
        "400 UPSTREAM_REJECTED AI 接口 HTTP 500：busy");
    EXPECT_EQ(steps(), "POST /v1/uploads/images\nPOST /v1/uploads/images\n");
}

class Adai : public Uploads {
protected:
    /// The answers to every sign-in and to `uploads` uploads.
    void expect_uploads(int uploads)
    {
        services.answer({{"path", "/v1/token"}, {"times", 20},
            {"json", {{"success", true}, {"data", {{"token", " token-1 "}}}}}});
        for (int i = 1; i <= uploads; ++i) {
            const std::string path = "/store/" + std::to_string(i);
            services.answer({{"path", "/v1/get_upload2cn_info"},
                {"json", {{"success", true}, {"data", services.origin() + path + "?signature=a%2Bb"}}}});
            services.answer({{"path", path}});
        }
    }

    const Json route{{"protocol", "adai-v3-async-image"}, {"model", "auto"}};
    const Json journal{{"tasks", {{{"taskId", "first"}}, {{"taskId", "mine"}}}}};
};

TEST_F(Adai, SignsInUploadsAndOrders)
{
    files.references = {make_file("A", "image/png", "甲 1.png"), make_file("B")};
    expect_uploads(2);
    services.answer({{"json", {{"code", 200}, {"data", {{"taskId", " "}}}}}});
    const Json reply = submit(route, journal);
    EXPECT_EQ(reply, Json({{"output", {{"task_id", "mine"}}}}));

    EXPECT_EQ(steps(),
        "GET /v1/token?key=sk-secret&userId=&secret=\n"
        "POST /v1/get_upload2cn_info\nPUT /store/1?signature=a%2Bb\n"
        "POST /v1/get_upload2cn_info\nPUT /store/2?signature=a%2Bb\n"
        "POST /v3/generate_img\n");
    const Json requests = services.requests();
    EXPECT_FALSE(requests[0]["headers"].contains("authorization"));
    EXPECT_EQ(requests[1]["text"], "fileName=%E7%94%B2+1.png&businessCode=ADeditchengditu&taiTypeCode=ada");
    EXPECT_EQ(requests[1]["headers"]["authorization"], "Bearer token-1");
    EXPECT_EQ(requests[2]["text"], "A");
    EXPECT_EQ(requests[2]["headers"]["content-type"], "image/png");
    EXPECT_FALSE(requests[2]["headers"].contains("authorization"));
    const Json body = requests[5]["json"];
    EXPECT_EQ(body["taskId"], "mine");
    EXPECT_EQ(body["id_task"], "mine");
    EXPECT_EQ(body["parameterJson"], Json({{"input_prompt", "一座山"}}));
    EXPECT_EQ(body["resourceJson"],
        Json({{"ADeditchengditu", services.origin() + "/store/1"},
            {"ADedittupian2", services.origin() + "/store/2"}}));
    EXPECT_EQ(body["busiTreeCodes"].size(), 6u);
    EXPECT_FALSE(body.contains("attach"));

    // The next one needs no new sign-in.
    files.references.clear();
    services.answer(
        {{"json", {{"success", true}, {"message", "金币不足时请充值"}, {"data", {{"idTask", "theirs"}}}}}});
    EXPECT_EQ(submit(route, journal), Json({{"output", {{"task_id", "theirs"}}}}));
    EXPECT_EQ(services.requests().size(), 7u);
}

TEST_F(Adai, PaysWithDiamondsWhenCoinsRunOutButOnlyOnce)
{
    expect_uploads(0);
    services.answer({{"json", {{"code", 450}}}});
    services.answer({{"json", {{"code", 450}, {"message", "金币不足 token-1 sk-secret"}}}});
    EXPECT_EQ(
        refusal_of([&] { submit(route, journal); }), "400 UPSTREAM_REJECTED 金币不足 [已隐藏] [已隐藏]");
    const Json requests = services.requests();
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_EQ(requests[2]["json"]["attach"], "useDiamond");
}

TEST_F(Adai, RefusesBeforeTheOrder)
{
    files.references = {make_file("A")};
    expect_uploads(0);
    const auto refusal = [&] { return refusal_of([&] { submit(route, journal); }); };
    services.answer({{"json", {{"code", 1}, {"msg", "no sk-secret"}}}});
    EXPECT_EQ(refusal(), "400 UPSTREAM_REJECTED no [已隐藏]");
    services.answer({{"json", {{"success", true}, {"data", "file:///etc/passwd"}}}});
    EXPECT_EQ(refusal(), "400 UPSTREAM_REJECTED ADAI 上传地址无效");
    services.answer({{"json", {{"success", true}, {"data", services.origin() + "/store"}}}});
    services.answer({{"status", 403}});
    EXPECT_EQ(refusal(), "400 UPSTREAM_REJECTED ADAI 参考图上传失败，尚未提交生图任务");
    services.answer({{"status", 502}});
    EXPECT_EQ(refusal(), "400 UPSTREAM_REJECTED AI 接口 HTTP 502：服务暂不可用");
    files = {};
    EXPECT_EQ(
        refusal_of([&] { submit(route, Json::object()); }), "400 UPSTREAM_REJECTED ADAI 任务恢复记录不存在");
    EXPECT_EQ(steps().find("generate_img"), std::string::npos);
}

TEST_F(Adai, SignInTriesTheOtherWayAndExplainsRefusals)
{
    const auto sign_in = [&](const char* key) {
        UpstreamRoute route = make_route(services.origin());
        route.api_key = key;
        std::string token;
        const std::string refusal = refusal_of([&] { token = login_adai(state, route).api_key; });
        return token + refusal;
    };
    services.answer({{"status", 404}});
    services.answer({{"json", {{"code", 200}, {"data", {{"token", "t"}}}}}});
    EXPECT_EQ(sign_in("a"), "t");
    EXPECT_EQ(services.requests()[1]["json"], Json({{"api_key", "a"}}));

    const Json answers[][2] = {
        {{{"code", 201}, {"message", "other"}}, "ADAI API Key 无效或已过期，请重新复制完整密钥"},
        {{{"success", false}, {"code", "E10"}}, "创建 ADAI 任务失败（代码 \"E10\"）"},
        {{{"success", true}, {"data", {{"token", " "}}}}, "ADAI 登录响应缺少 token"},
    };
    for (const auto& [answer, message] : answers) {
        services.answer({{"json", answer}});
        EXPECT_EQ(sign_in("b"), "400 UPSTREAM_REJECTED " + message.get<std::string>());
    }
    EXPECT_EQ(steps(),
        "GET /v1/token?key=a&userId=&secret=\nPOST /v1/token\n"
        "GET /v1/token?key=b&userId=&secret=\nGET /v1/token?key=b&userId=&secret=\n"
        "GET /v1/token?key=b&userId=&secret=\n");
}

TEST(AdaiModes, FollowTheModelOrThePrompt)
{
    struct Case {
        const char* model;
        std::size_t references;
        const char* prompt;
        const char* aspect_ratio;
        const char* resolution;
        std::uint32_t mode;
        std::vector<std::string> last_codes; // how the long codes behind the workflow's own begin
    };
    const Case cases[] = {
        {" Auto ", 0, "放大", "21:9", "2K", 1, {"ffac8d9b", "e0db6013"}},
        {"", 0, "", "auto", "", 1, {"c2789607"}},
        {"auto", 1, "请放大 banana", "", "4K", 32, {"8f7e6a8a"}},
        {"auto", 3, "a BANANA", "1:1", "", 25, {"b384d3f8", "cd67218f", "206a1c25"}},
        {"auto", 1, "改色", "5:4", "", 24, {"794c144e"}},
        {"AD-Edit-2.5-pro", 2, "俯视", "3:2", "", 24, {"3f0e5cc6", "9b9940b2", "d67bd647"}},
        {"ad-edit-2.5-pro", 1, "", "", "1K", 24, {"794c144e"}},
        {"fun_25", 0, "", "9:16", "", 25, {"7d0f3d05"}},
        {"fun32", 0, "", "", "8K", 32, {"2bf69bd8"}},
        {"24", 1, "", "", "4K", 24, {"3318a306"}},
    };
    for (const Case& a : cases) {
        const AdaiMode mode = select_adai_mode(a.model, a.references, a.prompt, a.aspect_ratio, a.resolution);
        EXPECT_EQ(mode.number, a.mode) << a.model;
        EXPECT_EQ(mode.busi_tree_codes.front(), "ada");
        std::vector<std::string> last_codes;
        for (auto code = mode.busi_tree_codes.end() - std::ptrdiff_t(a.last_codes.size());
            code != mode.busi_tree_codes.end(); ++code) {
            last_codes.push_back(code->substr(0, 8));
        }
        EXPECT_EQ(last_codes, a.last_codes) << a.model;
        const std::size_t own = a.mode == 25 ? 5 : a.mode == 32 ? 4 : 3;
        EXPECT_EQ(mode.busi_tree_codes.size(), 1 + own + a.last_codes.size()) << a.model;
    }
    const auto refusal = [](const char* model, std::size_t references, const char* prompt) {
        return refusal_of([&] { select_adai_mode(model, references, prompt, "", ""); });
    };
    EXPECT_EQ(refusal("auto", 1, "俯视"), "400 UPSTREAM_REJECTED 复杂视角调整请在 ADAI 完整版操作");
    EXPECT_EQ(refusal("fun-24", 0, ""), "400 UPSTREAM_REJECTED AD Edit 模型需要至少上传 1 张参考图");
    EXPECT_EQ(refusal("fun-x", 0, ""), "400 UPSTREAM_REJECTED ADAI 模式无效");
}

}
