#include "models/records.h"

#include <gmock/gmock.h>

#include "models/names.h"

namespace {

using testing::ElementsAre;

const Json& builtin(std::string_view id)
{
    for (const Json& model : build_builtin_model_list()) {
        if (get_json_str(model, "id") == id) return model;
    }
    return get_json_member(nullptr, "");
}

TEST(ModelRecords, BuiltinListFollowsTheCatalog)
{
    std::vector<std::string> ids;
    std::string kinds;
    for (const Json& model : build_builtin_model_list()) {
        ids.push_back(get_json_str(model, "id"));
        kinds += get_json_str(model, "kind")[0];
        EXPECT_EQ(model["enabled"], false);
        EXPECT_EQ(model["builtin"], true);
    }
    EXPECT_EQ(kinds, std::string(28, 'i') + std::string(36, 'v') + 'a' + std::string(19, 'c'));
    EXPECT_THAT((std::vector(ids.begin(), ids.begin() + 6)),
        ElementsAre("gemini-nano-banana-3", "doubao-seedream-5-5-261028", "gemini-nano-banana-2.1",
            "gemini-3-pro-image", "gemini-3.1-flash-image", "nano-banana-2-lite"));
    EXPECT_THAT((std::vector(ids.begin() + 24, ids.begin() + 30)),
        ElementsAre("recraft-v3", "MiniMax-H3-Image", "MiniMax-H3-Image-Highspeed", "kling-image-4.0",
            "video-minimax-h3", "video-seedance-2.5"));
    EXPECT_EQ(ids.back(), "deepseek-flash");
}

TEST(ModelRecords, BuiltinModelsKeepWhatTheirRowsSay)
{
    const Json& seedream = builtin("seedream-5-pro");
    EXPECT_EQ(seedream["label"], "Seedream 5.0 Pro");
    EXPECT_EQ(seedream["resolutions"], Json({"1K", "2K"}));
    EXPECT_EQ(seedream["localEditEnabled"], true);
    EXPECT_EQ(builtin("gpt-image-2")["extra"], Json({{"upstreamPath", "/v1/images/generations"}}));
    EXPECT_EQ(builtin("flux-2-pro")["extra"], Json::object());
    EXPECT_EQ(builtin("video-minimax-h3")["extra"],
        parse_json(R"({"upstreamPath": "/api/minimax/v2/video_generation", "videoFamily": "",
            "videoMaxReferenceImages": 9, "videoV1VideoReferenceField": ""})"));
    EXPECT_EQ(builtin("video-seedance-2.5")["upstreamModelId"], "video-seedance-2.5");
    EXPECT_EQ(builtin("speech-2.8-hd")["extra"], Json({{"serviceKind", "speech"}}));
}

TEST(ModelRecords, BuildsARecordFromAnOlderConfiguration)
{
    const Json record = build_model_record(parse_json(R"({
        "id": " mine ", "mediaKind": "Video", "enabled": "false", "providerProtocol": " adai-x ",
        "description": " d ", "resolutions": [], "maxReferenceImages": 4.0, "localEditEnabled": false,
        "videoV1Multipart": false, "canvasEnabled": false, "videoFamily": "", "upstreamPath": null,
        "videoV1ExtraFormFields": []})"),
        false);
    EXPECT_TRUE(json_equal(record, parse_json(R"({
        "id": "mine", "kind": "image", "series": "adai", "label": "mine", "enabled": true, "builtin": false,
        "protocol": "adai-x", "upstreamModelId": "mine", "resolutions": ["1K", "2K", "4K"],
        "description": " d ", "extra": {"canvasEnabled": false, "videoFamily": ""},
        "localEditEnabled": false})")))
        << record;

    const Json video = build_model_record(parse_json(R"({"id": "v", "mediaKind": "video",
        "maxReferenceImages": -1})"),
        true);
    EXPECT_EQ(video["series"], "video-other");
    EXPECT_EQ(video["resolutions"], Json::array({"默认"}));
    EXPECT_EQ(video["maxReferenceImages"], -1);
}

TEST(ModelRecords, DetectsTheSeriesOfAnImageModel)
{
    struct Case {
        const char *protocol, *upstream, *label, *series;
    };
    const Case cases[] = {
        {" BFL-flux2-image", "qwen-image", "", "flux"},
        {"dashscope-native-image", "Wan2.7-image", "", "wan"},
        {"dashscope-native-image", "qwen-image-max", "", "qwen"},
        {"openai-v1-chat-image", "x", "", "openai"},
        {"apimart-v1-async-image", "x", "", "other"},
        {"apimart-v1-async-image", "gpt-image-2", "", "openai"},
        {"openai-v1-images-generations", "x", "Luma Uni 1", "luma"},
        {"openai-v1-images-generations", "photon\u3000uni-1.5", "", "luma"},
        {"openai-v1-images-generations", "kling_image", "", "kling"},
        {"openai-v1-images-generations", "x", "Recraft V3 flux", "flux"},
        {"openai-v1-images-generations", "x", "Qwen 的 Image", "qwen"},
        {"openai-v1-images-generations", "mj-v7", "", "midjourney"},
        {"openai-v1-images-generations", "x", "香蕉", "nano-banana"},
        {"openai-v1-images-generations", "hailuo", "即梦", "seedream"},
    };
    for (const Case& c : cases) {
        const Json config = {{"protocol", c.protocol}, {"upstreamModelId", c.upstream}, {"label", c.label}};
        EXPECT_EQ(detect_image_series(config), c.series) << config;
    }
}

TEST(ModelRecords, DetectsTheSeriesOfAChatModel)
{
    for (const char* id : {"o3-mini", "O4", "GPT-9"}) EXPECT_EQ(detect_chat_series(id), "gpt") << id;
    for (const char* id : {"deepsee", "o", " gpt-4", ""})
        EXPECT_EQ(detect_chat_series(id), "chat-other") << id;
    EXPECT_EQ(detect_chat_series("deepseek"), "deepseek");
}

TEST(ModelRecords, TheSameModelIsKeptOnce)
{
    Json models = Json::array();
    ModelIdentities known;
    const auto push = [&](const char* id, const char* kind, const char* upstream) {
        return push_unique_model(models, known, {{"id", id}, {"kind", kind}, {"upstreamModelId", upstream}});
    };
    EXPECT_TRUE(push("Foo", "image", "up"));
    EXPECT_FALSE(push("foo", "video", "other"));
    EXPECT_FALSE(push("bar", "image", "UP"));
    EXPECT_TRUE(push("baz", "video", "up"));
    EXPECT_TRUE(push("a", "image", ""));
    EXPECT_TRUE(push("b", "image", ""));
    EXPECT_EQ(models.size(), 4u);
}

}
