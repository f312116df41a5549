#include "settings_api.h"
#include "support/ai_services/profile.h"

namespace {

const std::string path = "admin/config-transfer";

struct Transfer : SettingsApi {
    Json file(const std::vector<Json>& connections = {}, const std::vector<Json>& models = {},
        const Json& routes = Json::object())
    {
        return {{"format", "lumetra-api-settings"}, {"version", 2}, {"connections", connections},
            {"models", models}, {"routes", routes}};
    }
};

Json connection(const Json& members = Json::object())
{
    Json record = {{"id", "c"}, {"name", "C"}, {"baseUrl", "https://c.example"}, {"apiKey", "key-1"},
        {"authMode", "bearer"}, {"enabled", true}, {"maxImageBytes", nullptr}};
    record.update(members);
    return record;
}

Json image_model(const Json& members)
{
    Json record = {{"id", "m"}, {"kind", "image"}, {"protocol", "openai-v1-images-generations"}};
    record.update(members);
    return record;
}

TEST_F(Transfer, FileHoldsWhatAnotherMachineNeeds)
{
    put_settings(R"({"connections": [{"id": "c", "baseUrl": "https://c.example", "apiKey": " key ",
            "updatedAt": "t"}, {"id": "d", "name": "D", "baseUrl": "c.example"}, {"id": "e"}],
        "models": [{"id": "own", "enabled": false, "note": 1, "extra": {"serviceKind": "chat", "other": 1,
            "videoV1ExtraFormFields": [{"key": "k", "label": "l"}, 3]}}],
        "routes": {"gone": [{"connectionId": "c", "protocol": null, "upstreamPath": "/x"}, {"connectionId": " "}],
            "own": [{"connectionId": " "}], "gpt-image-2": [{"connectionId": "c"}]}})");
    const Json file = send("GET", path);
    EXPECT_EQ(file["format"], "lumetra-api-settings");
    EXPECT_EQ(file["connections"],
        parse_json(
            R"([{"id": "c", "baseUrl": "https://c.example", "apiKey": " key ", "maxImageBytes": null}])"));
    EXPECT_EQ(file["leftOut"], Json({"D", "e"})) << "no machine could read them";
    EXPECT_EQ(file["routes"],
        parse_json(R"({"gone": [{"connectionId": "c"}], "gpt-image-2": [{"connectionId": "c"}]})"));
    ASSERT_EQ(file["models"].size(), 2u) << "the catalog's unused models stay here";
    EXPECT_EQ(find(file["models"], "own"),
        parse_json(R"({"id": "own", "enabled": false, "extra": {"serviceKind": "chat",
            "videoV1ExtraFormFields": [{"key": "k"}, {}]}})"));
    EXPECT_TRUE(find(file["models"], "gpt-image-2").is_object());
}

TEST_F(Transfer, OfTheOwnFileChangesNothing)
{
    put_settings(
        Json({{"connections",
                  {connection(), connection({{"id", "d"}, {"name", "D"}, {"apiKey", ""}}),
                      connection({{"id", "e"}, {"name", "E"}, {"apiKey", "key-2"},
                          {"baseUrl", "https://e.example/v1/chat/completions"}})}},
                 {"models",
                     {image_model({{"series", "flux"}, {"label", "M"}, {"enabled", true},
                         {"upstreamModelId", "m"}, {"description", ""}, {"resolutions", Json::array()},
                         {"extra", Json::object()}, {"builtin", false}})}},
                 {"routes", {{"m", {{{"connectionId", "c"}}}}}}})
            .dump());
    Json before = settings();
    const Json answer = send("POST", path, send("GET", path));
    EXPECT_EQ(answer,
        Json({{"ok", true}, {"connections", 3}, {"models", 1}, {"services", 0}, {"needsApiKeys", 1}}));
    Json after = settings();
    before.erase("updatedAt");
    after.erase("updatedAt");
    EXPECT_EQ(after, before);
}

TEST_F(Transfer, TakesEverythingThatTheDemoHas)
{
    Json file;
    {
        TestState demo;
        demo.data_root = demo.folder / "profile/data";
        set_up_profile(demo.folder / "profile", "https://demo.example");
        http::Request request = support::make_request("GET", "/api/" + path);
        file = support::json_of(router.handle(demo, request));
    }
    state.use_key_file_in("config");
    const auto can_transcribe
        = [&] { return send("GET", "ai-canvases/dataflow-models")["transcriptionConfigured"]; };
    EXPECT_EQ(can_transcribe(), false);
    EXPECT_EQ(send("POST", path, file)["needsApiKeys"], 0);
    EXPECT_EQ(can_transcribe(), true);
    const Json stored = settings();
    for (const Json& model : file["models"]) {
        const std::string id = model["id"];
        EXPECT_EQ(find(stored["models"], id)["protocol"], model["protocol"]) << id;
        EXPECT_EQ(stored["routes"][id], file["routes"][id]) << id;
    }
}

TEST_F(Transfer, FindsConnectionsByKeyThenByName)
{
    put_settings(Json({{"connections",
                          {connection({{"maxImageBytes", 300000}}),
                              connection({{"id", "empty"}, {"name", "Empty"}, {"apiKey", ""}})}}})
            .dump());
    const std::vector<Json> connections = {
        connection(
            {{"id", "1"}, {"name", "Empty"}, {"baseUrl", "https://C.example/"}, {"maxImageBytes", 1000}}),
        connection({{"id", "2"}, {"name", "EMPTY（副本）"}, {"apiKey", "key-2"}, {"maxImageBytes", 1000}}),
        connection({{"id", "c"}, {"name", "c"}, {"baseUrl", "https://new.example"}, {"apiKey", ""}}),
        connection({{"id", "a b"}, {"name", "C"}, {"baseUrl", "https://newer.example"}}),
    };
    const Json routes = {{"m",
        {{{"connectionId", "1"}}, {{"connectionId", "2"}}, {{"connectionId", "2"}, {"protocol", " "}},
            {{"connectionId", "x"}}}}};
    EXPECT_EQ(send("POST", path, file(connections, {}, routes))["needsApiKeys"], 1);

    const Json stored = settings()["connections"];
    ASSERT_EQ(stored.size(), 4u);
    EXPECT_EQ(stored[0], connection({{"maxImageBytes", 300000}}));
    EXPECT_EQ(stored[1],
        connection({{"id", "empty"}, {"name", "Empty"}, {"apiKey", "key-2"}, {"maxImageBytes", 1000}}));
    EXPECT_EQ(stored[2]["name"], "c 2");
    EXPECT_EQ(get_json_str(stored[2], "id").size(), 17u) << "the id was taken";
    EXPECT_EQ(stored[3]["name"], "C 3");
    EXPECT_EQ(get_json_str(stored[3], "id").size(), 17u) << "the id cannot be used";
    EXPECT_EQ(settings()["routes"]["m"], parse_json(R"([{"connectionId": "c"}, {"connectionId": "empty"}])"));
}

TEST_F(Transfer, MergesModelsOfTheSameKindOnly)
{
    put_settings(Json({{"connections", {connection()}},
                          {"models",
                              {image_model({{"label", "mine"}, {"enabled", true}, {"extra", {{"a", 1}}}}),
                                  image_model({{"id", "film"}, {"kind", "video"}, {"series", "video-other"},
                                      {"enabled", false}})}}})
            .dump());
    const Json film = find(settings()["models"], "film");
    const std::string builtin_label = find(settings()["models"], "gpt-image-2")["label"];
    const std::vector<Json> models = {image_model({{"label", "theirs"}, {"enabled", false}}),
        image_model({{"id", "film"}, {"enabled", true}}), image_model({{"id", "new"}, {"builtin", true}}),
        image_model({{"id", "gpt-image-2"}, {"label", "theirs"}, {"enabled", true}}),
        {{"id", "see"}, {"kind", "chat"}, {"protocol", "openai-responses"},
            {"extra", {{"serviceKind", "mark"}}}},
        {{"id", "say"}, {"kind", "audio"}, {"protocol", "minimax-t2a"}}, {{"id", "fun-32"}}};
    const Json routes = {{"film", {{{"connectionId", "c"}}}}, {"fun-32", 3}};
    const Json answer = send("POST", path, file({connection()}, models, routes));
    EXPECT_EQ(answer["models"], 4);
    EXPECT_EQ(answer["services"], 2);

    const Json stored = settings()["models"];
    EXPECT_EQ(find(stored, "m")["label"], "theirs");
    EXPECT_EQ(find(stored, "m")["enabled"], true);
    EXPECT_EQ(find(stored, "m")["extra"], Json({{"a", 1}}));
    EXPECT_EQ(find(stored, "new")["builtin"], false);
    EXPECT_EQ(find(stored, "gpt-image-2")["label"], builtin_label);
    EXPECT_EQ(find(stored, "gpt-image-2")["enabled"], true);
    EXPECT_EQ(find(stored, "film"), film) << "shares nothing but the id";
    EXPECT_EQ(settings()["routes"], Json::object());
}

TEST_F(Transfer, BringsPricesThatAreMissingHere)
{
    const auto routes = [](const Json& prices) {
        return Json{{"m", {{{"connectionId", "c"}, {"imagePricesYuan", prices}}}}};
    };
    put_settings(Json({{"connections", {connection()}}, {"models", {image_model(Json::object())}},
                          {"routes", routes({{"1K", 0.5}, {"2K", nullptr}})}})
            .dump());
    const Json theirs = routes({{"1K", 0.1}, {"2K", 0.2}});
    send("POST", path, file({connection()}, {}, theirs));
    EXPECT_EQ(settings()["routes"], routes({{"1K", 0.5}, {"2K", 0.2}}));

    put_settings(
        Json({{"connections", {connection()}}, {"routes", {{"m", {{{"connectionId", "c"}}}}}}}).dump());
    send("POST", path, file({connection()}, {}, theirs));
    EXPECT_EQ(settings()["routes"], theirs);
}

TEST_F(Transfer, BindsAConnectionOnceToAModel)
{
    const Json told{{"connectionId", "c"}, {"upstreamModelId", "m-hd"}, {"protocol", "openai-v1-chat-image"},
        {"imagePricesYuan", {{"1K", 0.1}}}};
    const Json other{
        {"connectionId", "c"}, {"upstreamModelId", "m-mini"}, {"imagePricesYuan", {{"2K", 0.2}}}};
    const auto put_routes = [&](const Json& routes) {
        put_settings(Json({{"connections", {connection()}}, {"models", {image_model(Json::object())}},
                              {"routes", {{"m", routes}}}})
                .dump());
    };
    put_routes(Json::array({{{"connectionId", "c"}}}));
    send("POST", path, file({connection()}, {}, {{"m", {told}}}));
    send("POST", path, file({connection()}, {}, {{"m", {other}}}));
    EXPECT_EQ(settings()["routes"]["m"], Json::array({{{"connectionId", "c"}}}))
        << "what works is ordered as before, and the price of another model is none of ours";

    // As earlier versions have stored it: orders go on under the name that they have had.
    const Json same{{"connectionId", "c"}, {"upstreamModelId", "M"}, {"protocol", "openai-v1-chat-image"},
        {"imagePricesYuan", {{"1K", 0.2}}}};
    put_routes({{{"connectionId", "c"}}, told, same});
    EXPECT_EQ(settings()["routes"]["m"].size(), 3u) << "reading changes nothing";
    const Json one = Json::array({{{"connectionId", "c"}, {"imagePricesYuan", {{"1K", 0.2}}}}});
    EXPECT_EQ(send("GET", "admin/v2/settings")["routes"]["m"], one);
    send("POST", "admin/v2/models/batch-prices",
        {{"updates", {{{"modelId", "m"}, {"connectionId", "c"}, {"imagePricesYuan", {{"1K", 0.3}}}}}}});
    EXPECT_EQ(settings()["routes"]["m"][0]["imagePricesYuan"], Json({{"1K", 0.3}}));

    // And so have their files.
    put_routes(Json::array());
    send("POST", path, file({connection()}, {}, {{"m", {{{"connectionId", "c"}}, told, same}}}));
    EXPECT_EQ(settings()["routes"]["m"], one);
}

TEST_F(Transfer, LeavesAModelThatWorksItsNameAndProtocol)
{
    const Json ours = image_model({{"upstreamModelId", "m-new"}});
    const Json theirs = image_model(
        {{"upstreamModelId", "m-old"}, {"protocol", "openai-v1-chat-image"}, {"label", "theirs"}});
    for (const bool has_route : {true, false}) {
        const Json routes = has_route ? Json::array({{{"connectionId", "c"}}}) : Json::array();
        put_settings(
            Json({{"connections", {connection()}}, {"models", {ours}}, {"routes", {{"m", routes}}}}).dump());
        const Json relay = connection({{"id", "r"}, {"name", "R"}, {"baseUrl", "https://r.example"}});
        send("POST", path, file({relay}, {theirs}, {{"m", {{{"connectionId", "r"}}}}}));
        EXPECT_EQ(settings()["routes"]["m"].back(),
            has_route ? Json({{"connectionId", "r"}, {"upstreamModelId", "m-old"},
                            {"protocol", "openai-v1-chat-image"}})
                      : Json({{"connectionId", "r"}}))
            << "there it is still called as in the file";
        const Json stored = find(settings()["models"], "m");
        EXPECT_EQ(stored["label"], "theirs");
        EXPECT_EQ(stored["upstreamModelId"], has_route ? "m-new" : "m-old");
        EXPECT_EQ(stored["protocol"], (has_route ? ours : theirs)["protocol"]);
    }
}

TEST_F(Transfer, GivesOlderFilmsAProtocolForFilms)
{
    const Json film = {{"id", "film"}, {"kind", "video"}, {"protocol", "google-v1beta-image"}};
    put_settings(Json({{"models", {film}}}).dump());
    const Json file = send("GET", path);
    EXPECT_EQ(find(file["models"], "film")["protocol"], "openai-chat-completions-video-stream");

    put_settings(R"({"connections": []})");
    send("POST", path, this->file({}, {film}));
    EXPECT_EQ(find(settings()["models"], "film")["protocol"], "openai-chat-completions-video-stream");
}

TEST_F(Transfer, TakesOlderFiles)
{
    put_settings(R"({"connections": []})");
    const Json profile = {{"id", "p"}, {"name", "P"}, {"baseUrl", "https://p.example/"}, {"apiKey", "k"},
        {"enabled", true}, {"modelIds", {"gpt-image-2"}}};
    const Json config = {{"id", "gpt-image-2"}, {"label", "G"}, {"protocol", "openai-v1-images-generations"},
        {"enabled", true}};
    Json old = {{"format", "lumetra-api-settings"}, {"version", 1}, {"relayPool", {{"profiles", {profile}}}},
        {"modelConfigs", {config}}};
    EXPECT_EQ(send("POST", path, old)["connections"], 1);
    const std::string id = settings()["connections"][0]["id"];
    EXPECT_EQ(settings()["connections"][0]["apiKey"], "k");
    EXPECT_EQ(settings()["routes"]["gpt-image-2"][0]["connectionId"], id);

    old["relayPool"]["profiles"][0]["baseUrl"] = "https://p.example/?a";
    EXPECT_EQ(refusal("POST", path, old), "400 旧版配置文件中存在无效的 API 地址：P");
    old.erase("modelConfigs");
    EXPECT_EQ(refusal("POST", path, old), "400 旧版配置文件缺少有效的模型配置列表");
}

TEST_F(Transfer, NamesTheFirstFaultOfAFile)
{
    put_settings(R"({"connections": []})");
    const auto with = [&](const char* key, const Json& value) {
        Json changed = file();
        changed[key] = value;
        return changed;
    };
    const char* const version = "400 配置文件版本不支持，请更新软件后重试";
    const char* const count = "400 配置文件条目数量超出限制";
    Json many_routes = Json::object();
    for (int i = 0; i < 2001; ++i) many_routes[std::to_string(i)] = Json::array();
    const std::pair<Json, std::string> cases[] = {
        {with("format", "Lumetra-api-settings"), "400 配置文件格式无效，请选择澄岚云笺导出的配置文件"},
        {with("version", 2.0), version},
        {with("version", "2"), version},
        {with("version", 3), version},
        {with("connections", nullptr), "400 配置文件缺少有效的 connections 字段"},
        {with("models", 1), "400 配置文件缺少有效的 models 字段"},
        {with("routes", Json::array()), "400 配置文件缺少有效的 routes 字段"},
        {with("connections", std::vector<int>(501)), count},
        {with("routes", many_routes), count},
        {file({3}), "400 API 连接配置项无效：第 1 项"},
        {file({connection({{"id", " "}})}), "400 API 连接缺少 ID：C"},
        {file({connection({{"name", 3}})}), "400 API 连接缺少名称：c"},
        {file({connection({{"baseUrl", "ftp://x"}})}), "400 API 连接包含无效的网关地址：C"},
        {file({connection({{"authMode", "basic"}})}), "400 API 连接包含不支持的鉴权方式：C"},
        {file({connection({{"apiKey", "https://x"}})}), "400 API Key 不能为网址：C"},
        {file({connection({{"authMode", "custom-header"}})}), "400 请填写有效的鉴权请求头名称：C"},
        {file({connection()}, {image_model({{"kind", "text"}})}), "400 模型包含不支持的分类：m"},
        {file({connection()}, {image_model({{"protocol", " "}})}), "400 模型缺少协议：m"},
        {file({connection()}, {image_model({{"protocol", "p"}})}), "400 模型包含不支持的协议：m"},
        {file({connection()}, {}, {{"m", 3}}), "400 模型线路配置格式无效：m"},
    };
    for (const auto& [body, expected] : cases) EXPECT_EQ(refusal("POST", path, body), expected);
}

}
