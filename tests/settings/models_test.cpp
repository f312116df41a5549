#include <gmock/gmock.h>

#include "settings_api.h"

namespace {

using testing::MatchesRegex;

const std::string path = "admin/v2/models";

struct Models : SettingsApi {
    Models()
    {
        put_settings(R"({"connections": [{"id": "a", "baseUrl": "https://a.example"},
            {"id": "minimax", "baseUrl": "https://api.minimax.io/v1"}]})");
    }

    Json stored(const std::string& id) { return find(settings()["models"], id); }
};

Json draft(const Json& members = Json::object())
{
    Json body = {{"kind", "image"}, {"label", " 我的 "}, {"upstreamModelId", "up"},
        {"protocol", "openai-v1-images-generations"}};
    body.update(members);
    return body;
}

Json routes_to(std::initializer_list<const char*> connections)
{
    Json routes = Json::array();
    for (const char* id : connections) routes.push_back({{"connectionId", id}});
    return routes;
}

TEST_F(Models, AreCreatedWithTheirRoutes)
{
    const Json route
        = parse_json(R"({"connectionId": " a ", "upstreamModelId": " ", "resolutions": [" 2K ", 3],
        "imagePricesYuan": {"1K": 0.123456, "2K": -1, "4K": 1, "8K": 1}, "upstreamPath": "/x"})");
    const Json answer = send(
        "POST", path, draft({{"routes", {route}}, {"maxReferenceImages", 32}, {"localEditEnabled", 1}}));
    const std::string id = answer["id"];
    EXPECT_THAT(id, MatchesRegex("custom-image-[0-9a-f]{10}"));
    EXPECT_EQ(stored(id),
        Json({{"id", id}, {"kind", "image"}, {"series", "other"}, {"label", "我的"}, {"description", ""},
            {"protocol", "openai-v1-images-generations"}, {"upstreamModelId", "up"},
            {"resolutions", Json::array()}, {"enabled", true}, {"builtin", false}, {"extra", Json::object()},
            {"maxReferenceImages", 32}}));
    EXPECT_EQ(json_value_to_string(settings()["routes"][id]),
        R"([{"connectionId":"a","imagePricesYuan":{"1K":0.1235,"4K":1.0},"resolutions":["2K"]}])");

    const Json silent = send("POST", path,
        {{"id", "talk"}, {"kind", "chat"}, {"label", "T"}, {"upstreamModelId", "t"},
            {"protocol", "openai-responses"}, {"routes", Json::object()}, {"maxReferenceImages", 33}});
    EXPECT_EQ(stored("talk")["series"], "chat-other");
    EXPECT_EQ(stored("talk")["extra"], Json({{"serviceKind", "chat"}}));
    EXPECT_EQ(stored("talk")["enabled"], false);
    EXPECT_FALSE(settings()["routes"].contains("talk"));
}

TEST_F(Models, OfSoundSpeakOrWriteDown)
{
    const auto can_transcribe
        = [&] { return send("GET", "ai-canvases/dataflow-models")["transcriptionConfigured"]; };
    send("POST", "admin/v2/connections", {{"name", "S"}, {"baseUrl", "https://s.example"}, {"apiKey", "k"}});
    const std::string connection = settings()["connections"].back()["id"];
    EXPECT_EQ(can_transcribe(), false);
    send("POST", path,
        {{"id", "writer"}, {"kind", "audio"}, {"label", "W"}, {"upstreamModelId", "w"},
            {"protocol", "openai-audio-transcriptions"}, {"extra", {{"serviceKind", "transcription"}}},
            {"routes", {{{"connectionId", connection}}}}});
    EXPECT_EQ(can_transcribe(), true);
    EXPECT_EQ(stored("writer")["extra"], Json({{"serviceKind", "transcription"}}));
}

TEST_F(Models, AreRefusedWithTheFirstFault)
{
    send("POST", path, draft({{"id", "own"}}));
    const std::string no_minimax
        = "400 MiniMax 官方 API 不支持模型 我的，请选择支持该型号的 API，或设置正确的 MiniMax 上游型号";
    const std::pair<Json, std::string> drafts[] = {
        {nullptr, "400 模型分类仅支持 image / video / audio / chat"},
        {draft({{"label", " "}}), "400 请填写模型显示名称"},
        {draft({{"label", std::string(121, 'x')}}), "400 模型名称不能超过 120 个字符"},
        {draft({{"upstreamModelId", 3}}), "400 请填写上游模型 ID"},
        {draft({{"series", "video-other"}}), "400 所选系列与模型分类不匹配"},
        {draft({{"protocol", nullptr}}), "400 请选择请求协议"},
        {draft({{"protocol", "openai-responses"}}), "400 所选请求协议不适用于该模型分类"},
        {draft({{"id", "own"}}), "400 该模型 ID 已存在"},
        {draft({{"enabled", true}}), "400 启用模型前请先绑定至少一个 API 连接"},
        {draft({{"routes", routes_to({"x"})}}), "400 指定的 API 连接不存在：x"},
        {draft({{"routes", routes_to({"minimax"})}}), no_minimax},
    };
    for (const auto& [body, expected] : drafts) {
        const Json sent = body.is_null() ? Json::array() : body;
        EXPECT_EQ(refusal("POST", path, sent), expected) << body;
    }

    Json many = Json::array();
    for (int i = 0; i < 21; ++i) many.push_back({{"connectionId", "a"}});
    const std::pair<Json, std::string> edits[] = {
        {{{"label", nullptr}}, "400 模型名称不能为空"},
        {{{"upstreamModelId", " "}}, "400 上游模型 ID 不能为空"},
        {{{"series", nullptr}}, "400 所选系列与模型分类不匹配"},
        {{{"enabled", true}}, "400 请先为该模型绑定至少一个 API 连接再启用"},
        {{{"routes", Json::object()}}, "400 线路配置必须是数组"},
        {{{"routes", many}}, "400 单个模型最多绑定 20 条线路"},
        {{{"routes", {{{"connectionId", "a"}, {"protocol", "p"}}}}}, "400 协议 p 不适用于当前模型分类"},
        {{{"routes", routes_to({"a", "minimax"})}}, no_minimax},
    };
    for (const auto& [body, expected] : edits)
        EXPECT_EQ(refusal("PATCH", path + "/own", body), expected) << body;
    EXPECT_EQ(refusal("PATCH", path + "/x", Json::object()), "404 模型不存在");

    const Json served = {{"connectionId", "minimax"}, {"upstreamModelId", "MiniMax-Image"}};
    EXPECT_EQ(send("PATCH", path + "/own", {{"routes", {served}}})["ok"], true);
}

TEST_F(Models, AreSwitchedOffWithTheirLastRoute)
{
    send("POST", path, draft({{"id", "own"}, {"routes", routes_to({"a"})}}));
    EXPECT_EQ(refusal("PATCH", path + "/own", {{"routes", Json::array()}, {"enabled", true}}),
        "400 请先为该模型绑定至少一个 API 连接再启用");
    send("PATCH", path + "/own", {{"routes", Json::array()}, {"label", "neu"}});
    EXPECT_EQ(stored("own")["enabled"], false);
    EXPECT_EQ(stored("own")["label"], "neu");
    EXPECT_FALSE(settings()["routes"].contains("own"));
    send("DELETE", path + "/own");
    EXPECT_EQ(stored("own"), nullptr);
}

TEST_F(Models, FromAServicesListAreOrderedAsTheirFormSays)
{
    const auto over = [](const char* connection, const char* name) {
        return Json{{"connectionId", connection}, {"upstreamModelId", name},
            {"protocol", "openai-v1-images-generations"}};
    };
    send("POST", path, draft({{"id", "own"}, {"routes", {over("a", "Up"), over("minimax", "image-01")}}}));
    send("PATCH", path + "/own", {{"upstreamModelId", "up"}, {"label", "neu"}});
    EXPECT_EQ(settings()["routes"]["own"][0]["upstreamModelId"], "Up") << "as the service writes it";
    send("PATCH", path + "/own", {{"upstreamModelId", "up-2"}, {"protocol", "bfl-flux2-image"}});
    const Json routes = settings()["routes"]["own"];
    EXPECT_EQ(routes[0]["upstreamModelId"], "up-2");
    EXPECT_EQ(routes[0]["protocol"], "bfl-flux2-image");
    EXPECT_EQ(routes[1]["upstreamModelId"], "image-01") << "a name of its own stays";
}

TEST_F(Models, OfTheProgramAreOnlyRoutedAndSwitched)
{
    const Json builtin = stored("gpt-image-2");
    ASSERT_EQ(builtin["builtin"], true);
    send("PATCH", path + "/gpt-image-2", {{"label", ""}, {"routes", routes_to({"a"})}, {"enabled", true}});
    Json expected = builtin;
    expected["enabled"] = true;
    EXPECT_EQ(stored("gpt-image-2"), expected);
    EXPECT_EQ(settings()["routes"]["gpt-image-2"].size(), 1u);
    EXPECT_EQ(refusal("DELETE", path + "/gpt-image-2"), "400 内置模型不可删除，可直接关闭启用开关");
}

TEST_F(Models, AreSavedTogetherWithoutThoseThatAreWrong)
{
    send("POST", path, draft({{"id", "own"}, {"routes", routes_to({"a"})}}));
    const Json own = stored("own"), routes = settings()["routes"];
    const auto save
        = [&](const Json& models) { return send("POST", path + "/batch-save", {{"models", models}}); };
    const auto refused
        = [](int index, const char* error) { return Json{{"index", index}, {"error", error}}; };
    const Json added = draft({{"label", "二"}, {"routes", routes_to({"a"})}});
    const std::size_t count = settings()["models"].size();
    Json answer = save({{{"id", "own"}, {"routes", Json::array()}, {"label", ""}}, added,
        draft({{"label", "三"}, {"protocol", "x"}})});
    EXPECT_EQ(answer["savedCount"], 1);
    EXPECT_EQ(answer["refused"],
        Json({refused(0, "模型「我的」：模型名称不能为空"),
            refused(2, "模型「三」：所选请求协议不适用于该模型分类")}));
    EXPECT_EQ(stored("own"), own);
    EXPECT_EQ(settings()["routes"]["own"], routes["own"]);
    EXPECT_EQ(settings()["models"].size(), count + 1);

    const Json changed = {{"id", "own"}, {"routes", routes_to({"a"})}, {"enabled", true}};
    answer = save({changed, added, added});
    EXPECT_EQ(answer["savedCount"], 3);
    EXPECT_EQ(answer["refused"], Json::array());
    EXPECT_EQ(stored("own")["enabled"], true);
    EXPECT_EQ(settings()["models"].size(), count + 3);
    EXPECT_EQ(refusal("POST", path + "/batch-save", Json::object()), "400 请选择要保存的模型");
}

TEST_F(Models, OfTheCanvassToolsKeepTheirProtocolOnEveryRoute)
{
    const Json route{{"connectionId", "a"}, {"protocol", "dashscope-image-inpaint"}};
    send("POST", path, draft({{"id", "own"}}));
    send("PATCH", path + "/own", {{"routes", {route}}});
    EXPECT_EQ(settings()["routes"]["own"][0]["protocol"], route["protocol"]);
}

}
