#include "models/legacy/import.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "models/legacy/fields.h"
#include "models/migrate.h"

namespace {

Json upgrade(const char* provider_settings, const char* configs = "[]")
{
    return build_api_settings_from_legacy(
        {{"globalProviderSettings", parse_json(provider_settings)}, {"modelConfigs", parse_json(configs)}});
}

Json upgrade_profiles(const std::string& profiles, const char* configs = "[]")
{
    return upgrade(
        (R"({"relayPool":{"legacyImported":true,"profiles":[)" + profiles + "]}}").c_str(), configs);
}

/// Null when there is no such model.
const Json& model(const Json& settings, std::string_view id)
{
    static const Json none;
    const auto found = std::ranges::find_if(
        settings["models"], [&](const Json& candidate) { return get_json_str(candidate, "id") == id; });
    return found == settings["models"].end() ? none : *found;
}

Json members(const Json& list, const char* key)
{
    Json values = Json::array();
    for (const Json& element : list) values.push_back(get_json_member(element, key));
    return values;
}

TEST(Upgrade, ProfilesBecomeConnections)
{
    const Json connections = upgrade_profiles(R"json(
        {"id":"a","stationName":"Alpha（副本）(副本)","baseUrl":"https://A.example//","apiKey":" k ",
         "authMode":"Bearer","enabled":false,"maxImageBytes":2097152},
        {"id":"joins","baseUrl":"https://a.example","apiKey":"k"},
        {"id":" ","baseUrl":"https://b.example","apiKey":"k"},
        {"id":"b","stationName":"alpha","apiName":"API 01","baseUrl":"https://a.example","apiKey":"k2",
         "maxImageBytes":1.5,"maxReferenceImageBytes":7},
        {"id":"c","name":"Alpha","apiName":"API 02","authMode":"x-api-key","maxReferenceImageBytes":7},
        {"id":"d","name":"Alpha","apiName":"api 03"},
        {"id":"e","name":"（副本）"})json")["connections"];
    EXPECT_EQ(members(connections, "id"), Json::array({"a", "b", "c", "d", "e"}));
    EXPECT_EQ(members(connections, "name"),
        Json::array({"Alpha", "alpha 2", "Alpha 02", "Alpha api 03", "（副本）"}));
    EXPECT_EQ(
        members(connections, "authMode"), Json::array({"bearer", "bearer", "x-api-key", "bearer", "bearer"}));
    EXPECT_EQ(members(connections, "maxImageBytes"), Json::array({2097152, nullptr, 7, nullptr, nullptr}));
    EXPECT_EQ(connections[0]["baseUrl"], "https://A.example");
    EXPECT_EQ(connections[0]["apiKey"], "k");
    EXPECT_EQ(connections[0]["enabled"], true) << "one of its profiles was enabled";
}

TEST(Upgrade, BindingsBecomeRoutesInOrderOfPriority)
{
    const Json settings = upgrade_profiles(R"(
        {"id":"a","baseUrl":"https://a.example","apiKey":"k","modelIds":["gpt-image-2"],
         "modelPriorities":{"gpt-image-2":5},"modelUpstreamIds":{"gpt-image-2":" up "},
         "modelProtocols":{"gpt-image-2":"p"},"modelResolutions":{"gpt-image-2":["1K"]}},
        {"id":"b","baseUrl":"https://b.example","apiKey":"k","modelIds":["gpt-image-2"],"modelBindings":{"gpt-image-2":[
            {"id":"1","priority":1.5},{"id":"2","upstreamModelId":"x"},{"id":"3","upstreamModelId":"x"},{"id":"4"},
            {"id":"5","priority":0,"protocol":"q"}]}},
        {"id":"c","baseUrl":"https://a.example","apiKey":"k","modelIds":["gpt-image-2"]},
        {"id":"d","baseUrl":"https://d.example","apiKey":"k","modelIds":["gpt-image-2"],"modelPriorities":{"gpt-image-2":-1}})",
        R"([{"id":"gpt-image-2","mediaKind":"image"}])");
    EXPECT_EQ(settings["routes"]["gpt-image-2"], parse_json(R"([
        {"connectionId":"d"},
        {"connectionId":"b","protocol":"q"},
        {"connectionId":"b","upstreamModelId":"x"},
        {"connectionId":"a"},
        {"connectionId":"a","upstreamModelId":"up","protocol":"p","resolutions":["1K"]}])"));
    EXPECT_EQ(model(settings, "gpt-image-2")["builtin"], true);
}

TEST(Upgrade, ModelsOutsideThePoolKeepTheirOwnEndpoint)
{
    const Json settings
        = upgrade_profiles(R"({"id":"off","baseUrl":"https://a.example","apiKey":"k","enabled":false})", R"([
        {"id":"v1","mediaKind":"video","baseUrl":"https://a.example/","apiKey":"k","authMode":"bearer"},
        {"id":"v2","mediaKind":"video","baseUrl":"https://A.example","apiKey":"k","authMode":"bearer"},
        {"id":"v3","mediaKind":"video","baseUrl":"https://a.example"}])");
    ASSERT_EQ(settings["connections"].size(), 2u);
    EXPECT_EQ(settings["connections"][1], parse_json(R"({"id":"legacy_4571d2e29d2b8fdb","name":"a.example",
        "baseUrl":"https://a.example","apiKey":"k","authMode":"bearer","enabled":true,"maxImageBytes":null})"));
    EXPECT_EQ(settings["routes"]["v2"], settings["routes"]["v1"]);
    EXPECT_FALSE(settings["routes"].contains("v3"));
    EXPECT_EQ(model(settings, "v3")["enabled"], true);
}

TEST(Upgrade, AModelThatItsProfilesLostIsDisabled)
{
    const Json settings = upgrade_profiles(
        R"({"id":"a","baseUrl":"https://a.example","apiKey":"k","modelIds":["v"],"modelUpstreamIds":{"v":"midjourney-v8.2-hd"}})",
        R"([{"id":"v","mediaKind":"video","baseUrl":"https://v.example","apiKey":"k"}])");
    EXPECT_EQ(model(settings, "v")["enabled"], false);
    EXPECT_EQ(settings["routes"], Json::object());
    EXPECT_EQ(settings["connections"].size(), 1u);
}

TEST(Upgrade, ImageModelsWithTheirOwnKeysJoinThePoolOnce)
{
    const char* pool = R"({"relayPool":{"profiles":[
        {"id":"old","name":"Alpha","baseUrl":"https://a.example/","apiKey":"k0","authMode":"bearer"}]}})";
    const char* configs = R"([
        {"id":"gpt-image-2","mediaKind":"image","baseUrl":"https://a.example","apiKey":"k","authMode":"bearer"},
        {"id":"flux-2-pro","mediaKind":"image","baseUrl":"https://a.example/","apiKey":"k","authMode":"bearer"},
        {"id":"flux-2-max","mediaKind":"image","baseUrl":"https://b.example","apiKey":"k","authMode":"bearer"}])";
    const Json settings = upgrade(pool, configs);
    EXPECT_EQ(members(settings["connections"], "name"), Json::array({"Alpha", "Alpha 02", "b.example"}));
    EXPECT_EQ(settings["connections"][1]["id"], "import_4571d2e29d2b8fdb0464a0fe");
    EXPECT_EQ(settings["routes"]["gpt-image-2"], settings["routes"]["flux-2-pro"]);

    Json again = upgrade(pool, configs);
    again["updatedAt"] = settings["updatedAt"];
    EXPECT_EQ(again, settings);
}

TEST(Upgrade, OnlyKnownImageModelsAndToolsLiveOn)
{
    struct Case {
        const char* config;
        bool lives;
    };
    const Case cases[] = {
        {R"({"id":"image-anything"})", true},
        {R"({"id":"x","upstreamModelId":"GPT-Image-2"})", true},
        {R"({"id":"x","upstreamModelId":"ad-edit-2.5-pro"})", true},
        {R"({"id":"x","upstreamModelId":"dall-e-3"})", false},
        {R"({"id":"x","label":"Gemini 超分"})", false},
        {R"({"id":"x","label":"超分"})", true},
        {R"({"id":"x","protocol":"fal-ai-detection"})", true},
        {R"({"id":"x","protocol":"fal-ai-detection","label":"Qwen - Image"})", false},
        {R"({"id":"x","protocol":"fal-ai-detection","label":"AD edit"})", false},
        {R"({"id":"x","protocol":"fal-ai-detection","label":"bad edit"})", true},
        {R"({"id":"x","protocol":"fal-ai-detection","providerProtocol":"google-v1beta-image"})", false},
        {R"({"id":"x","label":"image_outpaint"})", true},
        {R"({"id":"x","label":"image super-resolution"})", true},
        {R"({"id":"x","label":"image super"})", false},
        {R"({"id":"x","label":"image inpaint h3"})", false},
        {R"({"id":"x","label":"image inpaint h31"})", true},
        {R"({"id":"x","label":"image inpaint MJ v7"})", false},
        {R"({"id":"x","label":"image inpaint mid-journey"})", false},
        {R"({"id":"x","upstreamModelId":"midjourney-v8.2-hd"})", false},
        {R"({"id":"gpt-image-2-vip"})", false},
        {R"({"id":"x","mediaKind":"video"})", true},
    };
    for (const auto& [text, lives] : cases) {
        Json config = parse_json(text);
        config.emplace("mediaKind", "image");
        const Json settings = upgrade("{}", Json::array({config}).dump().c_str());
        EXPECT_EQ(!model(settings, get_json_str(config, "id")).is_null(), lives) << text;
    }
}

TEST(Upgrade, OlderModelsFindTheirEndpoint)
{
    struct Case {
        const char *config, *settings;
        const char *base_url, *api_key, *auth_mode;
    };
    const char* global
        = R"({"defaultBaseUrl":"https://g.example/","defaultApiKey":" g ","defaultAuthMode":"bearer"})";
    const Case cases[] = {
        {R"({"protocol":"openai-v1-images-generations"})", global, "https://g.example", "g", "bearer"},
        {R"({"protocol":"openai-v1-images-generations"})", "{}", "https://suxi.invalid", "", "bearer"},
        {R"({"protocol":"volcengine-seedream-image"})", global, "https://ark.cn-beijing.volces.com", "",
            "bearer"},
        {R"({"protocol":"minimax-v2-video-generation"})", global, "https://g.example", "", "bearer"},
        {R"({"baseUrl":"https://other.example","authMode":"api-key"})", global, "https://other.example", "",
            "bearer-and-x-goog-api-key"},
        {R"({"baseUrl":"https://g.example//","apiKey":"own","authMode":"x-goog-api-key"})", global,
            "https://g.example", "own", "x-goog-api-key"},
        {R"({"baseUrl":"https://g.example/?a=1"})", global, "https://g.example", "g", "bearer"},
    };
    for (const auto& [config, settings, base_url, api_key, auth_mode] : cases) {
        const auto endpoint = build_legacy_connection_fields(parse_json(config), parse_json(settings));
        EXPECT_EQ(endpoint.base_url, base_url) << config;
        EXPECT_EQ(endpoint.api_key, api_key) << config;
        EXPECT_EQ(endpoint.auth_mode, auth_mode) << config;
    }
}

TEST(Upgrade, CanvasServicesBecomeModels)
{
    const Json settings = upgrade(R"({"relayPool":{"profiles":[
            {"id":"a","baseUrl":"https://a.example","apiKey":"k"},{"id":"b","baseUrl":"https://a.example","apiKey":"k"},
            {"id":"c","baseUrl":"https://c.example","apiKey":"k"}]},
        "canvasServices":{
            "speech":{"enabled":true,"modelId":"speech-2.8-hd","modelIds":["speech-2.8-hd","mine"],
                "apiIds":["a","b","gone"," c "],"modelApiUpstreamModels":{"mine":{"c":"up"}}},
            "transcription":{"enabled":false,"modelIds":["gpt-transcribe"]},
            "chat":{"enabled":true,"modelId":"gpt-5.5","modelApiIds":{"extra":["c"]},"apiId":"a"}}})");
    const Json& speech = model(settings, "speech-2.8-hd");
    EXPECT_EQ(speech["enabled"], true);
    EXPECT_EQ(speech["label"], "Speech 2.8");
    EXPECT_EQ(speech["extra"], parse_json(R"({"serviceKind":"speech","defaultServiceModel":true})"));
    EXPECT_EQ(
        settings["routes"]["speech-2.8-hd"], parse_json(R"([{"connectionId":"a"},{"connectionId":"c"}])"));
    EXPECT_EQ(settings["routes"]["mine"],
        parse_json(R"([{"connectionId":"a"},{"connectionId":"c","upstreamModelId":"up"}])"));
    EXPECT_TRUE(model(settings, "gpt-transcribe").is_null());

    EXPECT_EQ(settings["routes"]["gpt-5.5"], parse_json(R"([{"connectionId":"a"}])"));
    EXPECT_EQ(settings["routes"]["extra"], parse_json(R"([{"connectionId":"c"}])"));
    EXPECT_EQ(model(settings, "extra")["enabled"], false);
    EXPECT_FALSE(settings["routes"].contains("gpt-5.4"))
        << "the general connection serves only named chat models";
}

TEST(Upgrade, TheOlderChatModelNeverTakesTheIdOfAnother)
{
    const char* assistant
        = R"({"promptAssistant":{"enabled":true,"baseUrl":"https://chat.example/","apiKey":"c","modelId":"m"}})";
    const Json alone = upgrade(assistant);
    EXPECT_EQ(model(alone, "m")["extra"], parse_json(R"({"serviceKind":"chat","defaultServiceModel":true})"));
    EXPECT_EQ(alone["connections"][0]["name"], "对话 API");

    const Json beside = upgrade(assistant,
        R"([{"id":"m","mediaKind":"video","baseUrl":"https://v.example","apiKey":"v","authMode":"bearer"}])");
    EXPECT_EQ(model(beside, "m")["kind"], "video");
    EXPECT_EQ(model(beside, "chat:m")["extra"]["originalModelId"], "m");
    EXPECT_EQ(beside["routes"]["m"][0]["connectionId"], beside["connections"][0]["id"]);
    EXPECT_EQ(beside["routes"]["chat:m"][0]["connectionId"], beside["connections"][1]["id"]);
}

TEST(Upgrade, OnlyTheIntegerTwoIsAStoredVersionTwo)
{
    const auto connections = [](const char* version) {
        return read_api_settings_v2({{"apiSettingsV2",
            {{"version", parse_json(version)}, {"connections", {{{"id", "stored"}}}}}}})["connections"]
            .size();
    };
    EXPECT_EQ(connections("2"), 1u);
    EXPECT_EQ(connections("2.0"), 0u);
    EXPECT_EQ(connections("\"2\""), 0u);
    EXPECT_EQ(read_api_settings_v2("no object")["version"], 2);
}

}
