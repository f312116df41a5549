#include "models/services.h"

#include <gtest/gtest.h>

namespace {

/// Settings with these models, each bound to the connection of its `at`, or to "https://a.b".
struct Services {
    explicit Services(const char* models, Json mark = nullptr)
        : settings(document(parse_json(models), std::move(mark)))
    {
    }

    static Json document(const Json& models, Json mark)
    {
        Json connections = Json::array(), routes = Json::object();
        for (const Json& model : models) {
            if (model.value("at", "") == "nowhere") continue;
            const std::string id = "c" + std::to_string(connections.size());
            connections.push_back({{"id", id}, {"enabled", true}, {"apiKey", "k"}, {"authMode", "bearer"},
                {"baseUrl", model.value("at", "https://a.b")}});
            routes[model["id"]] = {{{"connectionId", id}}};
        }
        Json result = {{"apiSettingsV2",
            {{"version", 2}, {"models", models}, {"connections", connections}, {"routes", routes}}}};
        if (!mark.is_null())
            result["globalProviderSettings"]["canvasModelDefaults"]["mark"] = std::move(mark);
        return result;
    }

    std::string choose(const char* kind, std::optional<std::string_view> id = std::nullopt) const
    {
        const auto connection = resolve_service_connection(settings, kind, id);
        return connection ? get_json_str(*connection, "modelId") : "-";
    }

    EffectiveSettings settings;
};

TEST(Services, TakeTheRequestedModelOrTheDefault)
{
    const Services services(R"([
        {"id": "s1", "kind": "audio", "enabled": true},
        {"id": "speech:s2", "kind": "audio", "enabled": true, "upstreamModelId": "s2",
            "extra": {"serviceKind": "speech", "defaultServiceModel": true, "originalModelId": "s2"}},
        {"id": "t0", "kind": "audio", "enabled": true, "at": "http://a.b",
            "extra": {"serviceKind": "transcription"}},
        {"id": "t", "kind": "audio", "enabled": true, "extra": {"serviceKind": "transcription"}},
        {"id": "off", "kind": "audio", "enabled": false},
        {"id": "m", "kind": "chat", "series": "mark", "enabled": true},
        {"id": "c1", "kind": "chat", "enabled": true, "extra": {"serviceKind": "chat"}},
        {"id": "c2", "kind": "chat", "enabled": true, "at": "nowhere"}])");
    EXPECT_EQ(services.choose("speech"), "s2");
    EXPECT_EQ(services.choose("speech", "s1"), "s1");
    EXPECT_EQ(services.choose("speech", "s2"), "s2");
    EXPECT_EQ(services.choose("transcription"), "t");
    EXPECT_EQ(services.choose("chat"), "c1");
    EXPECT_EQ(services.choose("mark", "c1"), "c1");
    for (const char* id : {"", "off", "t", "m"}) EXPECT_EQ(services.choose("speech", id), "-") << id;
    EXPECT_EQ(services.choose("chat", "m"), "-");
    EXPECT_EQ(services.choose("chat", "c2"), "-");
    EXPECT_EQ(services.choose("video"), "-");
}

TEST(Services, EndpointsHaveOneVersionSegment)
{
    struct Case {
        const char *kind, *base, *endpoint;
    };
    const Case cases[] = {
        {"speech", "https://a.b/v1", "https://a.b/v1/t2a_v2"},
        {"transcription", "https://a.b/", "https://a.b/v1/audio/transcriptions"},
        {"speech", "https://a.b/v1/v1//", "https://a.b/v1/t2a_v2"},
    };
    for (const Case& c : cases) {
        const Json model = {{"id", "m"}, {"kind", "audio"}, {"enabled", true}, {"at", c.base},
            {"extra", {{"serviceKind", c.kind}}}};
        const Services services(Json::array({model}).dump().c_str());
        const auto connection = resolve_service_connection(services.settings, c.kind);
        ASSERT_TRUE(connection) << c.base;
        EXPECT_EQ(*connection,
            Json({{"modelId", "m"}, {"apiId", "c0"}, {"type", nullptr}, {"baseUrl", c.base},
                {"endpoint", c.endpoint}, {"apiKey", "k"}, {"authMode", "bearer"},
                {"authHeaderName", nullptr}, {"authHeaderPrefix", nullptr}}));
    }
}

TEST(Services, TheMarkModelIsChosenAmongTheUsableOnes)
{
    const std::string one = R"({"id": "a", "kind": "chat", "series": "mark", "enabled": true})";
    const std::string two = one + R"(, {"id": "b", "kind": "chat", "series": "mark", "enabled": true})";
    struct Case {
        std::string models;
        Json configured;
        std::optional<std::string> chosen;
    };
    const Case cases[] = {
        {one, "", std::nullopt},
        {one, "other", "a"},
        {one, nullptr, "a"},
        {two, "b", "b"},
        {two, "other", std::nullopt},
        {two, nullptr, std::nullopt},
        {"", "other", "other"},
        {"", nullptr, std::nullopt},
    };
    for (const Case& c : cases) {
        const Services services(("[" + c.models + "]").c_str(), c.configured);
        EXPECT_EQ(resolve_mark_model_id(services.settings), c.chosen) << c.models << c.configured;
    }
}

TEST(Services, DefaultsNameTheModelsOfEachKind)
{
    const Services services(R"([
        {"id": "x", "kind": "chat", "enabled": true},
        {"id": "y", "kind": "chat", "enabled": true, "label": "Y", "extra": {"defaultServiceModel": true}},
        {"id": "z", "kind": "chat", "enabled": true, "extra": {"defaultServiceModel": true}}])");
    const Json defaults = resolve_service_model_defaults(services.settings);
    EXPECT_EQ(defaults["chat"], parse_json(R"({"modelIds": ["x", "y", "z"], "defaultModelId": "y", "models":
        [{"id": "x", "label": null}, {"id": "y", "label": "Y"}, {"id": "z", "label": null}]})"));
    EXPECT_EQ(defaults["mark"], defaults["chat"]);
    EXPECT_EQ(defaults["speech"], parse_json(R"({"modelIds": [], "models": []})"));
}

TEST(Services, SayThatSpeechNeedsHttps)
{
    const auto refusal = [](const char* address, bool is_on) {
        const Json document{{"apiSettingsV2",
            {{"version", 2},
                {"connections",
                    {{{"id", "c"}, {"baseUrl", address}, {"apiKey", "k"}, {"enabled", is_on},
                        {"authMode", "bearer"}}}},
                {"models", {{{"id", "say"}, {"kind", "audio"}, {"enabled", true}}}},
                {"routes", {{"say", {{{"connectionId", "c"}}}}}}}}};
        const Json speech = resolve_service_model_defaults(EffectiveSettings(document))["speech"];
        return get_json_str(speech, "refusal");
    };
    EXPECT_EQ(refusal("http://a.test", true), "语音须用 https:// 地址");
    EXPECT_EQ(refusal("http://a.test", false), "");
    EXPECT_EQ(refusal("https://a.test", true), "");
}

}
