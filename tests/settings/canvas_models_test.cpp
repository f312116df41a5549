#include "settings_api.h"

namespace {

struct CanvasModels : SettingsApi {
    CanvasModels()
    {
        put_settings(R"({
            "connections": [{"id": "c", "baseUrl": "https://c.example", "apiKey": "k", "enabled": true, "authMode": "bearer"},
                {"id": "off", "baseUrl": "https://c.example", "apiKey": "k", "enabled": false}],
            "models": [
                {"id": "one", "kind": "image", "series": "other", "enabled": true, "resolutions": ["1K", "2K"]},
                {"id": "two", "kind": "image", "series": "other", "enabled": true, "resolutions": ["1K", "2K"]},
                {"id": "find", "kind": "image", "series": "other", "enabled": true, "resolutions": ["2K"],
                    "extra": {"imagePricesYuan": {"2K": 0.1}}},
                {"id": "hidden", "kind": "image", "series": "other", "enabled": true, "extra": {"canvasEnabled": false}},
                {"id": "film", "kind": "video", "series": "video-other", "enabled": true},
                {"id": "talk", "kind": "chat", "series": "chat-other", "label": "T", "enabled": true},
                {"id": "see", "kind": "chat", "series": "mark", "label": "S", "enabled": true}],
            "routes": {"one": [{"connectionId": "off"}],
                "two": [{"connectionId": "c", "resolutions": ["2K"]}, {"connectionId": "off", "resolutions": ["1K"]}],
                "find": [{"connectionId": "c", "protocol": "fal-ai-detection"}], "hidden": [{"connectionId": "c"}],
                "film": [{"connectionId": "c"}], "talk": [{"connectionId": "c"}], "see": [{"connectionId": "c"}]}})");
    }

    Json put(const Json& body)
    {
        return send("PUT", "ai-canvases/dataflow-model-defaults", body)["modelDefaults"];
    }
    std::string no_put(const Json& body)
    {
        return refusal("PUT", "ai-canvases/dataflow-model-defaults", body);
    }
    Json stored() { return document()["globalProviderSettings"]["canvasModelDefaults"]; }
};

TEST_F(CanvasModels, ShowTheResolutionsThatTheirRoutesAllow)
{
    const Json models = send("GET", "ai-canvases/models")["models"];
    ASSERT_EQ(models.size(), 2u);
    EXPECT_EQ(models[0]["id"], "two");
    EXPECT_EQ(models[0]["resolutions"], Json::array({"2K"}));
    EXPECT_EQ(models[1]["id"], "find");
}

TEST_F(CanvasModels, TellWhichOperationsThereAre)
{
    EXPECT_EQ(send("GET", "ai-canvases/capabilities"),
        parse_json(R"({"subjectSelection": false, "subjectList": true, "inpaint": false, "outpaint": false,
            "prices": {"sam2": null, "subjects": 0.1, "wanx": null, "outpaint": null}})"));
}

TEST_F(CanvasModels, AreStoredAsDefaults)
{
    const std::string updated_at = settings()["updatedAt"];
    const Json automatic = {{"chat", "talk"}, {"image", "two"}, {"video", "film"}, {"mark", "see"}};
    EXPECT_EQ(put(Json::object()), automatic);
    EXPECT_EQ(stored(), Json::object());

    Json chosen = automatic;
    chosen["image"] = "find";
    EXPECT_EQ(put({{"image", "find"}, {"video", nullptr}, {"speech", ""}, {"other", 1}}), chosen);
    EXPECT_EQ(stored(), Json({{"image", "find"}, {"video", "film"}}));
    chosen.erase("mark");
    EXPECT_EQ(put({{"mark", ""}}), chosen);
    EXPECT_EQ(stored()["mark"], "");
    EXPECT_EQ(settings()["updatedAt"], updated_at);

    EXPECT_EQ(no_put(Json::array()), "400 默认模型设置无效");
    EXPECT_EQ(no_put({{"chat", 5}}), "400 默认模型编号无效");
    EXPECT_EQ(no_put({{"chat", std::string(201, 'x')}}), "400 默认模型编号过长");
    EXPECT_EQ(no_put({{"image", "two"}, {"video", "two"}}), "400 所选视频模型不可用，请重新选择");
    EXPECT_EQ(no_put({{"mark", "talk"}}), "400 所选智能标记模型不可用，请重新选择");
}

}
