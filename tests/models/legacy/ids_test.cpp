#include "models/legacy/ids.h"

#include <gtest/gtest.h>

namespace {

Json rewrite(Json document, bool with_defaults = false)
{
    rewrite_legacy_model_ids(document, with_defaults);
    Json again = document;
    rewrite_legacy_model_ids(again, with_defaults);
    EXPECT_TRUE(json_equal(again, document)) << "a second run changes " << document;
    return document;
}

Json rewrite_profile(const char* profile)
{
    Json document = {{"modelConfigs", Json::array()}};
    document["globalProviderSettings"]["relayPool"]["profiles"] = Json::array({parse_json(profile)});
    return rewrite(document)["globalProviderSettings"]["relayPool"]["profiles"][0];
}

TEST(MigrateIds, RecordsThatMeetUnderOneIdBecomeOne)
{
    const Json configs = rewrite(parse_json(R"({"modelConfigs":[
        {"id":"gemini-2.5-flash-image","apiKey":"k1","baseUrl":"b1","enabled":false,"workbenchEnabled":true,
         "resolutions":["1K","2K"],"capabilities":["image"]},
        {"id":"other"},
        {"id":"gemini-3.1-flash-lite-image","apiKey":"k2","baseUrl":null,"enabled":true,"workbenchEnabled":false,
         "resolutions":["4K","1K"],"capabilities":["image"]}]})"))["modelConfigs"];
    ASSERT_EQ(configs.size(), 2u);
    const Json& merged = configs[0];
    EXPECT_EQ(merged["id"], "gemini-nano-banana-2.1");
    EXPECT_EQ(merged["label"], "Nano Banana 2.1");
    EXPECT_EQ(merged["apiKey"], "k2");
    EXPECT_EQ(merged["baseUrl"], "b1");
    EXPECT_EQ(merged["enabled"], true);
    EXPECT_EQ(merged["workbenchEnabled"], true);
    EXPECT_EQ(merged["resolutions"], Json::array({"1K", "2K", "4K"}));
}

TEST(MigrateIds, PreviewModelsDisappearOrBecomeTheirSuccessor)
{
    struct Case {
        const char *id, *upstream;
        const char *new_id, *new_upstream; // null: removed
    };
    const Case cases[] = {
        {"gemini-3-pro-image-preview", "x", nullptr, nullptr},
        {"mine", "gemini-3.1-flash-image-preview", nullptr, nullptr},
        {"gemini-3-pro-image", "gemini-3-pro-image-preview", "gemini-3-pro-image", "gemini-3-pro-image"},
        {"mine", "gemini-2.5-flash-image", "gemini-nano-banana-2.1", "gemini-nano-banana-2.1"},
        {"mine", "gpt-image-2", "mine", "gpt-image-2"},
    };
    for (const auto& [id, upstream, new_id, new_upstream] : cases) {
        SCOPED_TRACE(std::string(id) + " " + upstream);
        Json document = {{"modelConfigs", {{{"id", id}, {"upstreamModelId", upstream}}}}};
        document["globalProviderSettings"]["relayPool"]["profiles"]
            = {{{"id", "p"}, {"modelIds", {id}}, {"modelProtocols", {{id, "x"}}}}};
        document = rewrite(document);
        const Json& profile = document["globalProviderSettings"]["relayPool"]["profiles"][0];
        if (!new_id) {
            EXPECT_EQ(document["modelConfigs"], Json::array());
            EXPECT_EQ(profile["modelIds"], Json::array());
            EXPECT_EQ(profile["modelProtocols"], Json::object());
        } else {
            EXPECT_EQ(document["modelConfigs"][0]["id"], new_id);
            EXPECT_EQ(document["modelConfigs"][0]["upstreamModelId"], new_upstream);
            EXPECT_EQ(profile["modelIds"], Json::array({new_id}));
            EXPECT_EQ(profile["modelProtocols"], Json({{new_id, "x"}}));
        }
    }
}

TEST(MigrateIds, ProfileTablesCombineOldKeysThatMeet)
{
    const Json profile = rewrite_profile(R"({"id":"p",
        "modelIds":["gemini-3.1-flash-lite-image","gemini-2.5-flash-image","gemini-3-pro-image-preview",7,"own"],
        "modelProtocols":{"gemini-2.5-flash-image":"first","gemini-3.1-flash-lite-image":"last"},
        "modelPriorities":{"gemini-2.5-flash-image":1,"gemini-3.1-flash-lite-image":2},
        "modelUpstreamIds":{"gemini-2.5-flash-image":"first","gemini-3.1-flash-lite-image":"last","own":3},
        "modelResolutions":{"gemini-2.5-flash-image":["1K"],"gemini-3.1-flash-lite-image":["2K","1K"]},
        "modelBindings":{"gemini-2.5-flash-image":[{"id":"b","upstreamModelId":"gemini-2.5-flash-image"}],
            "gemini-3.1-flash-lite-image":[{"id":"b","priority":4},{"id":"c"},
                {"id":"d","upstreamModelId":"gemini-3-pro-image-preview"}]},
        "modelCatalog":[{"id":"gemini-3-pro-image-preview"},{"id":"own"}]})");
    EXPECT_EQ(profile, parse_json(R"({"id":"p",
        "modelIds":["gemini-nano-banana-2.1","own"],
        "modelProtocols":{"gemini-nano-banana-2.1":"first"},
        "modelPriorities":{"gemini-nano-banana-2.1":1},
        "modelUpstreamIds":{"gemini-nano-banana-2.1":"last"},
        "modelResolutions":{"gemini-nano-banana-2.1":["1K","2K"]},
        "modelBindings":{"gemini-nano-banana-2.1":[
            {"id":"b","priority":4,"upstreamModelId":"gemini-nano-banana-2.1"},{"id":"c"}]},
        "modelCatalog":[{"id":"own"}]})"));
}

TEST(MigrateIds, AModelWhoseEveryUpstreamIsWithdrawnLeavesTheProfile)
{
    struct Case {
        const char *upstream, *bindings;
        bool stays;
    };
    const Case cases[] = {
        {"live", R"([{"upstreamModelId":"gemini-3-pro-image-preview"}])", false},
        {"gemini-3-pro-image-preview", "[]", false},
        {"gemini-3-pro-image-preview", R"([{"upstreamModelId":"live"}])", true},
        {"live", "[]", true},
    };
    for (const auto& [upstream, bindings, stays] : cases) {
        Json profile = {{"modelIds", {"m"}}, {"modelUpstreamIds", {{"m", upstream}}}};
        profile["modelBindings"]["m"] = parse_json(bindings);
        EXPECT_EQ(rewrite_profile(profile.dump().c_str())["modelIds"].size(), stays ? 1u : 0u) << profile;
    }
}

TEST(MigrateIds, DefaultModelsFollow)
{
    const Json document
        = parse_json(R"({"modelConfigs":[{"id":"mine","upstreamModelId":"gemini-2.5-flash-image"}],
        "globalProviderSettings":{"canvasModelDefaults":{"image":"mine","video":"sora-v3-pro","mark":"","chat":"c"},
            "canvasServices":{"chat":{"defaultModelId":"gemini-3-pro-image-preview"}}}})");
    const Json settings = rewrite(document, true)["globalProviderSettings"];
    EXPECT_EQ(settings["canvasModelDefaults"],
        parse_json(R"({"image":"gemini-nano-banana-2.1","video":null,"mark":"","chat":"c"})"));
    EXPECT_EQ(settings["canvasServices"]["chat"]["defaultModelId"], nullptr);
    EXPECT_EQ(rewrite(document)["globalProviderSettings"]["canvasModelDefaults"]["image"], "mine");
}

TEST(MigrateIds, MissingSettingsGetTheShapeThatStays)
{
    EXPECT_EQ(json_value_to_string(rewrite(Json::object())),
        R"({"globalProviderSettings":{"relayPool":{"profiles":null}},"modelConfigs":[]})");
    EXPECT_EQ(rewrite({{"globalProviderSettings", "x"}})["globalProviderSettings"], "x");
}

}
