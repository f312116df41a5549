#include "models/settings.h"

#include <gmock/gmock.h>

#include "models/records.h"

namespace {

using testing::ElementsAre;

/// Settings with these models in front of all built-in ones that they don't replace.
Json with_models(const char* models)
{
    return {{"version", 2}, {"models", parse_json(models)}, {"routes", Json::object()}};
}

std::vector<std::string> texts(const Json& objects, const char* key)
{
    std::vector<std::string> result;
    for (const Json& object : objects) result.push_back(get_json_str(object, key));
    return result;
}

TEST(ApiSettings, OnlyTheInteger2IsTheVersion)
{
    EXPECT_TRUE(is_api_settings_v2(parse_json(R"({"version": 2})")));
    for (const char* text :
        {R"({"version": 2.0})", R"({"version": "2"})", R"({"version": 3})", "[]", "null"}) {
        EXPECT_FALSE(is_api_settings_v2(parse_json(text))) << text;
    }
}

TEST(ApiSettings, EmptySettingsGetAllBuiltinModelsOnce)
{
    Json settings = parse_json(R"({"version": 2, "routes": [], "mine": 1})");
    EXPECT_TRUE(repair_api_settings(settings));
    EXPECT_EQ(settings["models"], build_builtin_model_list());
    EXPECT_EQ(settings["routes"], Json::object());
    EXPECT_EQ(settings["mine"], 1);
    EXPECT_FALSE(repair_api_settings(settings));
}

TEST(ApiSettings, AStoredModelKeepsTheSameBuiltinModelOut)
{
    struct Case {
        const char* models;
        std::size_t missing;
    };
    const Case cases[] = {
        {R"([{"id": "GPT-IMAGE-2", "kind": "chat"}])", 1},
        {R"([{"id": "mine", "kind": "image", "upstreamModelId": "Gpt-Image-2"}])", 1},
        {R"([{"id": "mine", "kind": "video", "upstreamModelId": "Gpt-Image-2"}])", 0},
        {R"([{"id": "mine", "kind": "Image", "upstreamModelId": "gpt-image-2"}])", 0},
    };
    for (const Case& c : cases) {
        Json settings = with_models(c.models);
        EXPECT_TRUE(normalize_settings_models(settings));
        EXPECT_EQ(settings["models"].size(), 1 + build_builtin_model_list().size() - c.missing) << c.models;
    }
}

TEST(ApiSettings, KnownModelsAreRepaired)
{
    struct Case {
        const char *model, *changed;
    };
    const Case cases[] = {
        {R"({"id": "seedream-5-pro", "label": "Seedream 5 Pro"})", R"({"label": "Seedream 5.0 Pro"})"},
        {R"({"id": "seedream-5", "label": "Seedream 5 Pro"})", "{}"},
        {R"({"id": "seedream-5-pro", "label": "Mine"})", "{}"},
        {R"({"id": "MiniMax-H3-Image-Highspeed", "label": "MiniMax H3 Image Highspeed"})",
            R"({"label": "Minimax h3 highspeed"})"},
        {R"({"id": "qwen-image-2.1-turbo", "builtin": true})", R"({"builtin": false})"},
        {R"({"id": "v", "kind": "video", "series": "video-other", "label": "Veo3"})",
            R"({"series": "video-veo", "protocol": "openai-chat-completions-video-stream"})"},
        {R"({"id": "gemini-3-pro-image", "upstreamModelId": "gemini-3-pro-image", "kind": "image", "builtin": true,
            "series": "nano-banana", "resolutions": ["1K"]})",
            R"({"resolutions": ["1K", "2K", "4K"]})"},
        {R"({"id": "gemini-3-pro-image", "upstreamModelId": "gemini-3-pro-image", "kind": "image", "builtin": true,
            "series": "nano-banana", "resolutions": ["1K", "2K"]})",
            "{}"},
        {R"({"id": "flux-2-pro", "upstreamModelId": "flux-2-pro", "kind": "image", "builtin": true,
            "resolutions": ["1K", "2K", "4K"]})",
            R"({"resolutions": ["1K", "2K"]})"},
    };
    for (const Case& c : cases) {
        Json expected = parse_json(c.model);
        Json settings = with_models("[]");
        settings["models"].push_back(expected);
        normalize_settings_models(settings);
        expected.update(parse_json(c.changed));
        EXPECT_TRUE(is_json_value_in_list(expected, settings["models"])) << c.model;
    }
}

TEST(ApiSettings, BuiltinImageModelsTakeTheOrderOfTheCatalogWithinTheirPlaces)
{
    Json settings = with_models("[]");
    normalize_settings_models(settings);
    const Json sorted = settings["models"];
    Json& models = settings["models"];
    const Json own = {{"id", "own"}, {"kind", "image"}, {"builtin", false}};
    models = Json::array({sorted[5], own, sorted[1], sorted[3], sorted[80]});
    for (std::size_t i = 0; i < sorted.size(); ++i) {
        if (i != 1 && i != 3 && i != 5 && i != 80) models.push_back(sorted[i]);
    }
    EXPECT_TRUE(normalize_settings_models(settings));
    EXPECT_EQ(models[1], own);
    EXPECT_EQ(models[4], sorted[80]);
    EXPECT_THAT((std::vector<Json>{models[0], models[2], models[3], models[5]}),
        ElementsAre(sorted[0], sorted[1], sorted[2], sorted[3]));
    EXPECT_FALSE(normalize_settings_models(settings));
}

TEST(ApiSettings, CopiesOfConnectionsGetNamesOfTheirOwn)
{
    Json settings = parse_json(R"({"connections": [{"name": "Relay（副本）"}, {"name": " Relay (副本) "},
        {"name": "relay"}, {"name": "（副本）"}, {"name": " x "}, {}, 3, {"name": "a (副本)  b"}]})");
    EXPECT_TRUE(clean_connection_copy_names(settings));
    EXPECT_THAT(texts(settings["connections"], "name"),
        ElementsAre("Relay 2", "Relay 3", "relay", "（副本）", " x ", "", "", "a b"));
    EXPECT_FALSE(clean_connection_copy_names(settings));
    EXPECT_EQ(strip_copy_suffix(" （副（副本）本）x\u3000y "), "x y");

    std::unordered_set<std::string> taken{"alpha"};
    EXPECT_EQ(make_unique_connection_name("Alpha", taken), "Alpha 2");
    EXPECT_EQ(make_unique_connection_name("alpha", taken), "alpha 3");
}

TEST(ApiSettings, KeysAreWithoutWhatWasCopiedAlong)
{
    Json settings = parse_json(R"({"connections": [{"apiKey": "Bearer  a"}, {"apiKey": "bearer"}, {}, 3,
        {"apiKey": "Bearer own\u200b", "authMode": "custom-header"}, {"apiKey": "\ufeff Bearer s\u200bk\u2060 "}]})");
    EXPECT_TRUE(repair_api_settings(settings));
    EXPECT_THAT(
        texts(settings["connections"], "apiKey"), ElementsAre("a", "bearer", "", "", "Bearer own", "sk"));
}

TEST(ApiSettings, RetiredToolModelsDisappearWithTheirRoutes)
{
    Json settings = parse_json(R"({"models": [{"id": "tool", "builtin": true, "series": "image-tools"},
        {"id": "own", "series": "image-tools"}, {"id": "Image-Out-Painting "}, {"id": "kept", "builtin": true}],
        "routes": {"tool": [], "own": [], "FUN-32": [], "kept": []}})");
    EXPECT_TRUE(prune_retired_models(settings));
    EXPECT_EQ(settings,
        parse_json(R"({"models": [{"id": "own", "series": "other"}, {"id": "kept", "builtin": true}],
        "routes": {"own": [], "kept": []}})"));
    EXPECT_FALSE(prune_retired_models(settings));
}

TEST(ApiSettings, ChecksIdsAndComparesAuthentication)
{
    EXPECT_TRUE(is_valid_config_id(std::string(80, 'a')));
    for (const std::string& id :
        {std::string(), std::string(81, 'a'), std::string("a b"), std::string("a.b"), std::string("é")}) {
        EXPECT_FALSE(is_valid_config_id(id)) << id;
    }

    const Json stored
        = parse_json(R"({"authMode": "custom-header", "authHeaderName": "X-Key", "authHeaderPrefix": "T"})");
    EXPECT_TRUE(is_same_auth_settings(
        "custom-header", {{"authHeaderName", "x-key"}, {"authHeaderPrefix", "T"}}, stored));
    EXPECT_FALSE(is_same_auth_settings(
        "custom-header", {{"authHeaderName", "x-key"}, {"authHeaderPrefix", "t"}}, stored));
    EXPECT_FALSE(is_same_auth_settings("bearer", stored, stored));
    EXPECT_TRUE(is_same_auth_settings("bearer", stored, {{"authMode", "bearer"}}));
}

}
