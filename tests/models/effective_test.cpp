#include "models/effective.h"

#include <gmock/gmock.h>

#include "models/native_video.h"
#include "store/app_data.h"
#include "support/state.h"

namespace {

using testing::ElementsAre;

/// Application data whose settings hold these models, connections and routes.
Json with_settings(const char* settings)
{
    Json document = {{"apiSettingsV2", parse_json(settings)}};
    document["apiSettingsV2"]["version"] = 2;
    return document;
}

std::vector<std::string> connections_of(const EffectiveSettings& settings, const char* model)
{
    std::vector<std::string> ids;
    const auto resolved = resolve_model_route(settings, model).value();
    for (const ResolvedModelRoute& route : resolved.routes) ids.push_back(route.connection_id);
    return ids;
}

TEST(ModelRoutes, CarryWhatACallNeeds)
{
    const EffectiveSettings settings(with_settings(R"({
        "connections": [{"id": "c", "enabled": true, "apiKey": " k ", "baseUrl": "https://a.b/v1/",
            "authHeaderName": "x", "maxImageBytes": 5},
            {"id": "d", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b"}],
        "models": [{"id": "m", "kind": "image", "enabled": false, "label": "first"},
            {"id": "m", "kind": "image", "enabled": true, "label": "second", "protocol": "p", "resolutions": ["1K"],
                "extra": {"upstreamPath": "/x"}}],
        "routes": {"m": [{"connectionId": "c", "protocol": "  "},
            {"connectionId": "d", "protocol": " q ", "upstreamModelId": " up ", "resolutions": ["2K"],
                "imagePricesYuan": {"2K": 1}}]}})"));
    const auto resolved = resolve_model_route(settings, "m");
    ASSERT_TRUE(resolved);
    EXPECT_EQ(resolved->view["label"], "second");
    EXPECT_EQ(resolved->view["upstreamPath"], "/x");
    ASSERT_EQ(resolved->routes.size(), 2u);

    const ResolvedModelRoute& plain = resolved->routes[0];
    EXPECT_EQ(plain.base_url, "https://a.b/v1/");
    EXPECT_EQ(plain.api_key, " k ");
    EXPECT_EQ(
        plain.auth, parse_json(R"({"authMode": "bearer", "authHeaderName": "x", "authHeaderPrefix": null})"));
    EXPECT_EQ(plain.upstream_model_id, "m");
    EXPECT_EQ(plain.protocol, "p");
    EXPECT_TRUE(plain.has_path_of_model);
    EXPECT_EQ(plain.resolutions, nullptr);
    EXPECT_EQ(plain.max_image_bytes, 5);

    const ResolvedModelRoute& own = resolved->routes[1];
    EXPECT_EQ(own.upstream_model_id, "up");
    EXPECT_EQ(own.protocol, "q");
    EXPECT_FALSE(own.has_path_of_model);
    EXPECT_EQ(own.resolutions, Json::array({"2K"}));
    EXPECT_EQ(own.image_prices_yuan, Json({{"2K", 1}}));
}

TEST(ModelRoutes, UnusableConnectionsArePassedOver)
{
    const EffectiveSettings settings(with_settings(R"({
        "connections": [
            {"id": "off", "enabled": false, "apiKey": "k", "baseUrl": "https://a.b"},
            {"id": "blank", "enabled": true, "apiKey": " ", "baseUrl": "https://a.b"},
            {"id": "query", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b/?", "authMode": "bearer"},
            {"id": "user", "enabled": true, "apiKey": "k", "baseUrl": "https://me@a.b", "authMode": "bearer"},
            {"id": "no-mode", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b"},
            {"id": "google", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b", "authMode": "x-goog-api-key"},
            {"id": "http", "enabled": true, "apiKey": "k", "baseUrl": "http://a.b", "authMode": "bearer"},
            {"id": "capitals", "enabled": true, "apiKey": "k", "baseUrl": "HTTPS://a.b", "authMode": "api-key"},
            {"id": "https", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b", "authMode": "custom-header"}],
        "models": [{"id": "i", "kind": "image", "enabled": true}, {"id": "c", "kind": "chat", "enabled": true},
            {"id": "a", "kind": "audio", "enabled": true}, {"id": "none", "kind": "image", "enabled": true}]})"));
    const Json& stored = settings.settings();
    Json document = {{"apiSettingsV2", stored}};
    Json routes = parse_json(R"([{"connectionId": "gone"}])");
    for (const Json& connection : stored["connections"])
        routes.push_back({{"connectionId", connection["id"]}});
    for (const char* model : {"i", "c", "a"}) document["apiSettingsV2"]["routes"][model] = routes;
    const EffectiveSettings bound(document);
    EXPECT_THAT(connections_of(bound, "i"), ElementsAre("no-mode", "google", "http", "capitals", "https"));
    EXPECT_THAT(connections_of(bound, "c"), ElementsAre("http", "capitals", "https"));
    EXPECT_THAT(connections_of(bound, "a"), ElementsAre("https"));
    EXPECT_THAT(connections_of(bound, "none"), ElementsAre());
    EXPECT_FALSE(resolve_model_route(bound, "I"));
}

TEST(ModelRoutes, MinimaxServesOnlyItsOwnImageModels)
{
    const Json connection = {{"baseUrl", "https://API.minimax.io/v1"}};
    struct Case {
        const char *kind, *id, *own, *route;
        bool compatible;
    };
    const Case cases[] = {
        {"image", "gpt-image-2", "", "", false},
        {"image", "gpt-image-2", "", "MiniMax-H3-Image", true},
        {"image", "gpt-image-2", "Image-01", "", true},
        {"image", "minimax-x", "gpt-image-2", "", false},
        {"video", "veo", "", "", true},
    };
    for (const Case& c : cases) {
        const Json model = {{"kind", c.kind}, {"id", c.id}, {"upstreamModelId", c.own}};
        EXPECT_EQ(is_connection_compatible(connection, model, {{"upstreamModelId", c.route}}), c.compatible)
            << model;
    }
    EXPECT_TRUE(is_connection_compatible({{"baseUrl", "https://minimax.io"}}, {{"kind", "image"}}, nullptr));
}

TEST(ModelRoutes, TheViewOfAModelNamesItsKindAndShowsItsExtras)
{
    const Json view = build_public_model_view({{"id", "m"}, {"kind", "chat"}, {"protocol", "p"},
        {"extra", {{"upstreamPath", "/x"}, {"label", "l"}}}});
    EXPECT_EQ(view, parse_json(R"({"id": "m", "label": "l", "description": null, "protocol": "p",
        "upstreamModelId": null, "resolutions": null, "enabled": null, "providerProtocol": "p",
        "mediaKind": "image", "capabilities": ["text"], "imagePricesYuan": {}, "upstreamPath": "/x"})"));
    EXPECT_EQ(build_public_model_view({{"kind", "audio"}})["capabilities"], Json::array({"audio"}));
}

TEST(ModelRoutes, AHostedAccountDecidesAlone)
{
    Json document = with_settings(R"({
        "connections": [{"id": "c", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b"}],
        "models": [{"id": "a", "kind": "image", "upstreamModelId": "up", "protocol": "openai-v1-images-generations"},
            {"id": "b", "kind": "image", "upstreamModelId": "up", "protocol": "google-v1beta-image", "enabled": true}],
        "routes": {"b": [{"connectionId": "c"}]}})");
    document["hostedModels"] = {"up"};
    const EffectiveSettings settings(document);
    EXPECT_NE(settings.find_enabled_model("a"), nullptr);
    EXPECT_EQ(settings.find_enabled_model("b"), nullptr);
    EXPECT_EQ(settings.settings()["routes"], Json::object());
    EXPECT_FALSE(resolve_model_route(settings, "a"));
}

TEST(ModelRoutes, SettingsAreWorkedOutOncePerDocument)
{
    TestState state;
    const auto settings = load_effective_api_settings(state);
    EXPECT_EQ(load_effective_api_settings(state), settings);
    const DataLock lock(state);
    save_app_data(lock, with_settings(R"({"connections": [{"id": "new"}]})"));
    EXPECT_NE(load_effective_api_settings(lock)->find_connection("new"), nullptr);
}

TEST(NativeVideo, IsKnownByProtocolNameAndPath)
{
    const std::pair<const char*, bool> cases[] = {
        {R"({"providerProtocol": "minimax-v2-video-generation"})", true},
        {R"({"protocol": "x", "providerProtocol": "minimax-v2-video-generation"})", false},
        {R"({"protocol": "minimax-v2-video-generation", "upstreamPath": "/api/minimax/v2/video_generation//"})",
            true},
        {R"({"protocol": "minimax-v2-video-generation", "upstreamPath": "/v1/video_generation"})", false},
        {R"({"protocol": "minimax-v2-video-generation", "upstreamPath": null, "id": "h3max"})", true},
        {R"({"protocol": "minimax-v2-video-generation", "id": "MiniMax H3_Max"})", false},
        {"null", false},
    };
    for (const auto& [record, native] : cases) {
        EXPECT_EQ(is_minimax_h3_native_video_model(parse_json(record)), native) << record;
    }
}

}
