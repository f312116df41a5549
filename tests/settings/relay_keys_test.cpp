#include "settings/relay_keys.h"

#include <atomic>
#include <set>

#include "models/catalog.h"
#include "settings_api.h"
#include "support/local_server.h"

namespace {

const std::string key = "sk-0123456789abcdef";

struct RelayKeys : SettingsApi {
    RelayKeys() { put_settings(R"({"connections": []})"); }

    Json add(const Json& keys)
    {
        const http::Response response
            = add_relay_keys(state, support::make_json_request({{"keys", keys}}), relay);
        EXPECT_EQ(response.status, 200);
        return support::json_of(response);
    }

    std::string error(const std::string& api_key, const std::string& name = "")
    {
        return get_json_str(add({{{"apiKey", api_key}, {"name", name}}})["results"][0], "error");
    }

    std::atomic<int> reads = 0;
    support::LocalServer gateway{[this](http::Request& request) {
        ++reads;
        const std::string sent(request.headers().get("authorization").value_or(""));
        if (sent == "Bearer sk-refused-0123456789") return http::text(401, "");
        if (sent == "Bearer sk-empty-0123456789abc")
            return http::json(200, {{"data", {{{"id", "x-sk-empty-0123456789abc"}}}}});
        return http::json(200, {{"data", {{{"id", "m"}}, {{"id", sent.substr(7)}}}}});
    }};
    RelayProvider relay = [this] {
        RelayProvider local = relay_provider();
        local.main_endpoint = "https://main.example";
        local.regional_endpoint = gateway.url("");
        return local;
    }();
};

TEST_F(RelayKeys, BecomeConnectionsOneByOne)
{
    const Json answer = add({{{"apiKey", " " + key + " "}, {"name", " A "}}, {{"apiKey", key}}, "text",
        {{"apiKey", "sk-refused-0123456789"}}, {{"apiKey", "sk-empty-0123456789abc"}},
        {{"apiKey", key + "2"}}, {{"apiKey", key + "3"}}, {{"apiKey", key + "4"}, {"name", "a"}}});
    const Json& results = answer["results"];
    const std::string id = results[0]["connectionId"];
    EXPECT_EQ(results[0], Json({{"index", 0}, {"connectionId", id}, {"models", {"m"}}, {"created", true}}));
    EXPECT_EQ(results[1], Json({{"index", 1}, {"connectionId", id}, {"models", {"m"}}, {"created", false}}));
    EXPECT_EQ(results[2], Json({{"index", 2}, {"error", "请粘贴完整的 sk- API Key"}}));
    EXPECT_EQ(results[3]["error"], "网关获取模型失败（HTTP 401）");
    EXPECT_EQ(results[4]["error"], "未找到可用模型");
    EXPECT_EQ(reads, 6);

    const Json stored = settings()["connections"];
    ASSERT_EQ(stored.size(), 4u);
    EXPECT_EQ(stored[0],
        Json({{"id", id}, {"name", "SUXI · A"}, {"baseUrl", gateway.url("")}, {"apiKey", key},
            {"authMode", "bearer"}, {"enabled", true}, {"maxImageBytes", nullptr}}));
    EXPECT_EQ(stored[1]["name"], "SUXI 1");
    EXPECT_EQ(stored[2]["name"], "SUXI 2");
    EXPECT_EQ(stored[3]["name"], "SUXI · a 2");
    EXPECT_FALSE(answer["settings"]["connections"][0].contains("apiKey"));
}

TEST_F(RelayKeys, ReuseAConnectionOfTheRelayAsItIs)
{
    const Json own = {{"id", "own"}, {"name", "Own"}, {"baseUrl", "https://MAIN.example/v1/"},
        {"apiKey", key}, {"enabled", false}};
    Json other = own;
    other.update({{"id", "other"}, {"baseUrl", "https://other.example"}, {"apiKey", key + "2"}});
    put_settings(Json({{"connections", {own, other}}}).dump());
    const Json before = settings();
    EXPECT_EQ(add({{{"apiKey", key}}})["results"][0]["connectionId"], "own");
    EXPECT_EQ(settings(), before);
    EXPECT_EQ(add({{{"apiKey", key + "2"}}})["results"][0]["created"], true);
}

TEST(RelayProvider, HasTheAddressOfTheCatalog)
{
    EXPECT_EQ(relay_provider().main_endpoint,
        builtin_catalog()["providerDefaults"]["suxi"]["baseUrl"].get<std::string>());
}

TEST_F(RelayKeys, AreCheckedBeforeTheyAreSent)
{
    const std::string no_key = "请粘贴完整的 sk- API Key";
    for (const std::string& wrong : {key.substr(0, 18), "sk-" + std::string(129, 'a'), "xx-" + key.substr(3),
             key + ".", "sk-" + std::string(20, '-'), std::string("sk-Admin-0123456789abc"),
             std::string("sk-NAP_0123456789abcdef")}) {
        EXPECT_EQ(error(wrong), no_key) << wrong;
    }
    std::string long_name;
    for (int i = 0; i < 65; ++i) long_name += "名";
    for (const std::string& wrong : {long_name, std::string("a\tb"), std::string("a\u0085"),
             std::string("my SK-1"), std::string("Nap_1")}) {
        EXPECT_EQ(error(key, wrong), "令牌名称无效，请检查后重试") << wrong;
    }
    EXPECT_EQ(reads, 0);
    EXPECT_EQ(error("sk-administrator-0123"), "");
    EXPECT_EQ(error(key, long_name.substr(3)), "");

    const std::string path = "admin/v2/providers/suxi";
    EXPECT_EQ(refusal("POST", path, {{"keys", Json::array()}}), "400 请一次添加 1 至 20 个 API Key");
    EXPECT_EQ(refusal("POST", path, {{"keys", std::vector<int>(21)}}), "400 请一次添加 1 至 20 个 API Key");
}

}
