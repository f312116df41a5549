#include "models/entries.h"

#include <gmock/gmock.h>

#include "models/defaults.h"
#include "models/prices.h"
#include "models/protocols.h"
#include "models/series.h"
#include "models/services.h"

namespace {

using testing::ElementsAre;

/// One usable connection "c"; every model is bound to it by its `route`, if it has one.
Json with_models(const char* text)
{
    Json models = parse_json(text), routes = Json::object();
    for (Json& model : models) {
        if (!model.contains("route")) continue;
        Json& route = routes[get_json_str(model, "id")][0] = model["route"];
        route["connectionId"] = "c";
    }
    return {{"apiSettingsV2",
        {{"version", 2}, {"models", models}, {"routes", routes},
            {"connections",
                parse_json(
                    R"([{"id": "c", "enabled": true, "apiKey": "k", "baseUrl": "https://a.b", "authMode": "bearer"}])")}}}};
}

TEST(CatalogEntry, FillsWhatIsMissing)
{
    EXPECT_EQ(build_catalog_entry(nullptr), parse_json(R"({"id": "", "providerId": "relay", "label": "",
        "description": "", "resolutions": ["1K"], "defaultResolution": "1K",
        "providerProtocol": "google-v1beta-image", "mediaKind": "image", "capabilities": ["image"],
        "localEditEnabled": false, "imagePricesYuan": {}})"));

    struct Case {
        const char *record, *members;
    };
    const Case cases[] = {
        {R"({"resolutions": ["2K", "4K"]})", R"({"resolutions": ["2K", "4K"], "defaultResolution": "2K"})"},
        {R"({"resolutions": []})", R"({"resolutions": [], "defaultResolution": "1K"})"},
        {R"({"resolutions": "2K"})", R"({"resolutions": ["1K"], "defaultResolution": "1K"})"},
        {R"({"resolutions": [4, "2K"]})", R"({"defaultResolution": "1K"})"},
        {R"({"id": "m", "label": " "})", R"({"label": "m"})"},
        {R"({"protocol": " ", "providerProtocol": "p"})", R"({"providerProtocol": "p"})"},
        {R"({"mediaKind": "Video"})", R"({"mediaKind": "image", "capabilities": ["image"]})"},
        {R"({"upstreamPath": null, "canvasEnabled": false, "maxReferenceImages": 0, "kind": "image"})",
            R"({"canvasEnabled": false, "maxReferenceImages": 0, "upstreamPath": null, "kind": null})"},
    };
    for (const Case& c : cases) {
        const Json entry = build_catalog_entry(parse_json(c.record));
        const Json expected = parse_json(c.members);
        for (const auto& [key, value] : expected.items()) {
            EXPECT_EQ(get_json_member(entry, key), value) << c.record;
            EXPECT_EQ(entry.contains(key), !value.is_null()) << c.record;
        }
    }
}

TEST(CatalogEntry, OffersLocalEditsForTheSecondImageFamily)
{
    for (const char* name : {"gpt-image-2", "GPT Image 2", "gpt_image_2.5", "gptimage2", "image-2",
             "openai/gpt-image-2-mini", "通用image 2", "my gpt-image-2！"}) {
        EXPECT_EQ(build_catalog_entry({{"label", name}})["localEditEnabled"], true) << name;
    }
    for (const char* name :
        {"gpt-image-20", "gpt-image-2.1", "gpt-image-2.50", "gpt-image-1", "myimage-2", ""}) {
        EXPECT_EQ(build_catalog_entry({{"upstreamModelId", name}})["localEditEnabled"], false) << name;
    }
    EXPECT_EQ(
        build_catalog_entry({{"id", "gpt-image-2"}, {"localEditEnabled", false}})["localEditEnabled"], false);
}

TEST(ModelListing, ShowsWhatTheFirstRouteOffers)
{
    const EffectiveSettings settings(with_models(R"([
        {"id": "v", "kind": "video", "enabled": true, "series": " ", "resolutions": ["5s"], "route": {"resolutions": ["9s"]}},
        {"id": "i", "kind": "image", "enabled": true, "series": "seedream", "protocol": "own", "resolutions": ["1K", "2K", "4K"],
            "route": {"resolutions": ["4K", "2K"], "protocol": "p", "upstreamModelId": "up",
                "imagePricesYuan": {"1K": 1, "2K": 3, "4K": -1}}},
        {"id": "no-common", "kind": "image", "enabled": true, "resolutions": ["1K"], "route": {"resolutions": ["4K"]}},
        {"id": "no-route", "kind": "image", "enabled": true, "resolutions": ["1K"]},
        {"id": "off", "kind": "image", "enabled": false, "resolutions": ["1K"], "route": {}},
        {"id": "chat", "kind": "chat", "enabled": true, "route": {}},
        {"id": "plain", "kind": "image", "enabled": true, "series": "mine", "resolutions": ["1K"], "route": {}}])"));
    const Json entries = list_effective_models(settings);
    ASSERT_EQ(entries.size(), 3u);

    EXPECT_EQ(entries[0]["series"], "video-other");
    EXPECT_EQ(entries[0]["resolutions"], Json::array({"5s"}));
    EXPECT_EQ(entries[0]["imagePricesYuan"], Json::object());

    EXPECT_TRUE(json_equal(entries[1], parse_json(R"({"id": "i", "providerId": "relay", "label": "i",
        "description": "", "resolutions": ["2K", "4K"], "defaultResolution": "2K", "providerProtocol": "p",
        "upstreamModelId": "up", "mediaKind": "image", "capabilities": ["image"], "localEditEnabled": false,
        "imagePricesYuan": {"2K": 3.0}, "series": "seedream", "canvasFeatured": true,
        "taskTags": ["通用生图", "中文设计"]})")))
        << entries[1];

    EXPECT_EQ(entries[2]["series"], "mine");
    EXPECT_FALSE(entries[2].contains("canvasFeatured"));
}

TEST(ModelListing, ListedObjectsComeFirst)
{
    Json objects = parse_json(R"([{"id": "a"}, {"id": "b"}, {}, {"id": "c"}])");
    sort_listed_first(objects, parse_json(R"(["c", "a"])"));
    EXPECT_EQ(objects, parse_json(R"([{"id": "a"}, {"id": "c"}, {"id": "b"}, {}])"));
    sort_listed_first(objects, Json::array({nullptr}));
    EXPECT_EQ(objects[0], Json::object());
}

TEST(ModelPrices, TheRouteComesBeforeTheModel)
{
    const Json view = parse_json(R"({"extra": {"imagePricesYuan": {"1K": 3, "2K": 1}}})");
    const std::tuple<const char*, const char*, Json> cases[] = {
        {R"({"2K": 0.5})", "2K", 0.5},
        {R"({"2K": 0})", "2K", 0.0},
        {R"({"2K": -1})", "2K", nullptr},
        {R"({"2K": "0.5"})", "2K", 1.0},
        {"null", "1K", 3.0},
        {"{}", "1k", nullptr},
    };
    for (const auto& [route_prices, resolution, price] : cases) {
        EXPECT_TRUE(json_equal(lookup_image_price(view, parse_json(route_prices), resolution), price))
            << route_prices;
    }
}

TEST(ModelTables, HoldEverySeriesAndProtocol)
{
    std::map<std::string, int> kinds;
    for (const Json& row : build_model_series_table()) {
        ++kinds[row["kind"]];
        bool known = false;
        for (const Json& option : build_protocol_options()[get_json_str(row, "kind")]) {
            known = known || option["id"] == row["defaultProtocol"];
        }
        EXPECT_TRUE(known) << row;
    }
    EXPECT_EQ(kinds, (std::map<std::string, int>{{"image", 14}, {"video", 19}, {"audio", 1}, {"chat", 4}}));
}

TEST(CanvasDefaults, AreTheUsersChoiceWhereItIsStillThere)
{
    Json document = with_models(R"([
        {"id": "plain", "kind": "image", "enabled": true, "series": "mine", "resolutions": ["1K"], "route": {}},
        {"id": "second", "kind": "image", "enabled": true, "series": "mine", "resolutions": ["1K"], "route": {}},
        {"id": "c1", "kind": "chat", "enabled": true, "route": {}},
        {"id": "c2", "kind": "chat", "enabled": true, "route": {}, "extra": {"defaultServiceModel": true}}])");
    const auto defaults = [&](const char* stored) {
        document["globalProviderSettings"]["canvasModelDefaults"] = parse_json(stored);
        const EffectiveSettings settings(document);
        return compute_canvas_model_defaults(
            settings, list_effective_models(settings), resolve_service_model_defaults(settings));
    };
    EXPECT_EQ(defaults("null"), parse_json(R"({"image": "plain", "chat": "c2"})"));
    EXPECT_EQ(defaults(R"({"image": "second", "chat": "c1", "video": "gone", "mark": ""})"),
        parse_json(R"({"image": "second", "chat": "c1"})"));
    EXPECT_EQ(defaults(R"({"image": "gone", "chat": 3})"), parse_json(R"({"image": "plain", "chat": "c2"})"));

    const Json models = parse_json(R"([{"id": "a", "mediaKind": "image", "canvasFeatured": false},
        {"id": "d", "mediaKind": "image", "canvasFeatured": true, "refusal": "sold elsewhere"},
        {"id": "b", "mediaKind": "image"}, {"id": "c", "mediaKind": "image", "canvasFeatured": true}])");
    EXPECT_THAT(list_default_candidates(models, nullptr, "image"), ElementsAre("c", "b"));
}

}
