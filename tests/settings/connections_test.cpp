#include <gmock/gmock.h>

#include "settings_api.h"

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

const std::string path = "admin/v2/connections";

struct Connections : SettingsApi {
    Connections()
    {
        put_settings(R"({"connections": [
            {"id": "a", "name": "A", "baseUrl": "https://a.example", "apiKey": "key", "authMode": "bearer"},
            {"id": "b", "name": "B", "baseUrl": "https://b.example", "apiKey": "key", "authMode": "bearer"},
            {"id": "c", "name": "C", "baseUrl": "https://c.example", "apiKey": "key", "authMode": "bearer"}]})");
    }

    Json stored(const std::string& id) { return find(settings()["connections"], id); }

    std::vector<std::string> order()
    {
        std::vector<std::string> ids;
        const Json stored = settings();
        for (const Json& connection : stored["connections"]) ids.push_back(connection["id"]);
        return ids;
    }
};

Json draft(Json members = Json::object())
{
    Json body = {
        {"name", " 站点 "}, {"baseUrl", "https://x.example/v1//"}, {"apiKey", "\uFEFF secret-\u200Bkey-1 "}};
    body.update(members);
    return body;
}

TEST_F(Connections, AreStoredInTheirOneForm)
{
    const Json answer = send("POST", path, draft({{"authHeaderName", "X"}, {"enabled", nullptr}}));
    EXPECT_EQ(answer["ok"], true);
    const std::string id = answer["id"];
    EXPECT_THAT(id, MatchesRegex("conn_[0-9a-f]{12}"));
    EXPECT_EQ(find(answer["settings"]["connections"], id)["apiKeyPreview"], "secr…ey-1");
    EXPECT_EQ(stored(id),
        Json({{"id", id}, {"name", "站点"}, {"baseUrl", "https://x.example/v1"}, {"apiKey", "secret-key-1"},
            {"authMode", "bearer"}, {"enabled", true}, {"maxImageBytes", nullptr}}));
    EXPECT_EQ(file_text(state.data_root / "app-data.json").find("secret-key-1"), std::string::npos);

    send("POST", path,
        draft({{"id", "own"}, {"authMode", "custom-header"}, {"authHeaderName", " X-My-Key "},
            {"authHeaderPrefix", " Token "}}));
    EXPECT_EQ(stored("own")["authHeaderName"], "x-my-key");
    EXPECT_EQ(stored("own")["authHeaderPrefix"], "Token");
    send("PATCH", path + "/own", {{"authMode", "bearer"}});
    EXPECT_FALSE(stored("own").contains("authHeaderName"));
}

TEST_F(Connections, AreRefusedWithTheFirstFault)
{
    std::string long_name;
    for (int i = 0; i < 80; ++i) long_name += "名";
    EXPECT_EQ(send("POST", path, draft({{"name", long_name}}))["ok"], true);

    const std::pair<Json, const char*> drafts[] = {
        {3, "400 请填写 API 连接名称"},
        {draft({{"name", long_name + "名"}}), "400 API 连接名称不能超过 80 个字符"},
        {draft({{"baseUrl", "https://x.example/?"}}), "400 请填写有效的 http:// 或 https:// API 网关地址"},
        {draft({{"apiKey", " \u200B"}}), "400 请填写 API Key"},
        {draft({{"apiKey", "https://x.example"}}), "400 密钥栏不能填写网址，请填写该站签发的 API Key"},
        {draft({{"apiKey", std::string(2049, 'k')}}), "400 API Key 长度过长"},
        {draft({{"authMode", "basic"}}), "400 不支持的鉴权方式"},
        {draft({{"authMode", "custom-header"}, {"authHeaderName", "Host"}}),
            "400 该请求头不能用于自定义鉴权"},
        {draft({{"id", "a b"}}), "400 连接 ID 仅允许字母、数字、- 或 _"},
        {draft({{"id", "b"}}), "400 该连接 ID 已存在"},
    };
    for (const auto& [body, expected] : drafts) EXPECT_EQ(refusal("POST", path, body), expected) << body;

    const std::pair<Json, const char*> edits[] = {
        {{{"name", nullptr}}, "400 API 连接名称不能为空"},
        {{{"baseUrl", nullptr}}, "400 请填写有效的 http:// 或 https:// API 网关地址"},
        {{{"authMode", nullptr}}, "400 不支持的鉴权方式"},
        {{{"name", "neu"}, {"clearApiKey", true}, {"maxImageBytes", 1}},
            "400 参考图压缩阈值需在 256KB 到 100MB 之间"},
    };
    for (const auto& [body, expected] : edits)
        EXPECT_EQ(refusal("PATCH", path + "/a", body), expected) << body;
    EXPECT_EQ(refusal("PATCH", path + "/x", {{"name", "X"}}), "404 API 连接不存在");
    EXPECT_EQ(refusal("DELETE", path + "/x"), "404 API 连接不存在");
    EXPECT_EQ(refusal("PUT", path + "/order", {{"ids", {" ", 3}}}), "400 请提供有效的连接排序列表");
}

TEST_F(Connections, KeepTheirKeyUntilItIsReplacedOrCleared)
{
    send("PATCH", path + "/a", {{"apiKey", nullptr}, {"enabled", false}, {"id", "z"}});
    EXPECT_EQ(stored("a")["apiKey"], "key");
    EXPECT_EQ(stored("a")["enabled"], false);
    send("PATCH", path + "/a", {{"apiKey", " new "}});
    EXPECT_EQ(stored("a")["apiKey"], "new");
    send("PATCH", path + "/a", {{"apiKey", "newer"}, {"clearApiKey", true}});
    EXPECT_EQ(stored("a")["apiKey"], "");
}

TEST_F(Connections, ClearAKeyThatAnotherUserProtected)
{
    state.use_key_file_in("other");
    AppState other; // a later run of the program
    other.app_dir = state.app_dir;
    other.data_root = state.data_root;
    for (const char* id : {"b", "a"}) {
        http::Request request = support::make_request("PATCH", "/api/" + path + "/" + id,
            {{"content-type", "application/json"}}, *id == 'a' ? R"({"clearApiKey": true})" : "{}");
        EXPECT_EQ(router.handle(other, request).status, 200);
    }
    state.use_key_file_in("config");
    EXPECT_EQ(stored("a")["apiKey"], "");
    EXPECT_EQ(stored("b")["apiKey"], "key");
}

TEST_F(Connections, TakeTheImageLimitAsNumberOrText)
{
    const std::pair<Json, Json> cases[] = {{262144, 262144}, {104857600, 104857600}, {300000.9, 300000},
        {" +300000 ", 300000}, {0, nullptr}, {nullptr, nullptr}, {0.5, nullptr}};
    for (const auto& [value, expected] : cases) {
        send("PATCH", path + "/a", {{"maxImageBytes", value}});
        EXPECT_EQ(stored("a")["maxImageBytes"], expected) << value;
    }
    for (const Json& value : {Json(262143), Json(104857601), Json(-1), Json(0.0), Json(1e300), Json(""),
             Json("-300000"), Json(true)}) {
        EXPECT_EQ(refusal("PATCH", path + "/a", {{"maxImageBytes", value}}),
            "400 参考图压缩阈值需在 256KB 到 100MB 之间")
            << value;
    }
}

TEST_F(Connections, ChangePlaces)
{
    send("PUT", path + "/order", {{"ids", {" c ", "x", "c"}}});
    EXPECT_THAT(order(), ElementsAre("c", "a", "b"));
    send("PUT", path + "/order", {{"ids", {"b", "a"}}});
    EXPECT_THAT(order(), ElementsAre("b", "a", "c"));
}

TEST_F(Connections, TakeTheirRoutesWithThem)
{
    put_settings(R"({"connections": [{"id": "a"}, {"id": "b"}, {"id": "a"}],
        "models": [{"id": "one", "enabled": true}, {"id": "both", "enabled": true}, {"id": "none", "enabled": true},
            {"id": "off", "enabled": false}],
        "routes": {"one": [{"connectionId": "a"}], "both": [{"connectionId": "a"}, {"connectionId": "b"}],
            "none": [], "off": [{"connectionId": "a"}], "odd": 3}})");
    const Json answer = send("DELETE", path + "/a");
    EXPECT_EQ(answer["removedRoutes"], 3);
    EXPECT_EQ(answer["disabledModels"], Json({"one", "none"}));
    EXPECT_THAT(order(), ElementsAre("b"));
    EXPECT_EQ(settings()["routes"], parse_json(R"({"both": [{"connectionId": "b"}], "odd": 3})"));
    EXPECT_EQ(find(settings()["models"], "one")["enabled"], false);
    EXPECT_EQ(find(settings()["models"], "both")["enabled"], true);
}

}
