#include "edits/place.h"

#include <gtest/gtest.h>

#include "base/ids.h"
#include "support/canvas.h"
#include "support/refusal.h"

namespace {

struct Placing : testing::Test {
    static Json layer(double x, double y, double width, double height, const Json& changes = Json::object())
    {
        Json layer{
            {"id", new_uuid()}, {"x", x}, {"y", y}, {"width", width}, {"height", height}, {"visible", true}};
        layer.update(changes);
        return layer;
    }

    /// The canvas after a result of 400 × 200 pixels has come onto one with these layers.
    Json place(const Json& layers)
    {
        canvas = state.put_canvas({{"state", {{"items", layers}}}});
        job["canvasId"] = canvas["id"];
        return *place_result(state, job, "asset", {400, 200});
    }

    Json place_beside(const Json& others)
    {
        Json layers = others;
        layers.insert(layers.begin(), source);
        return place(layers)["state"]["items"].back()["x"];
    }

    CanvasState state;
    Json canvas;
    const Json source = layer(100, 50, 400, 300);
    Json job{{"requestId", new_uuid()}, {"source", source}, {"instruction", "加上大海"}};
};

TEST_F(Placing, PutsTheResultBesideItsSourceOnce)
{
    const Json changed = place(Json::array({source}));
    const Json& items = changed["state"]["items"];
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[1],
        Json({{"id", job["requestId"]}, {"assetId", "asset"}, {"kind", "result"}, {"sourceId", source["id"]},
            {"x", 560}, {"y", 50}, {"width", 400}, {"height", 200}, {"sourceWidth", 400},
            {"sourceHeight", 200}, {"visible", true}, {"operation", nullptr}, {"prompt", "加上大海"},
            {"modelId", nullptr}, {"modelLabel", nullptr}, {"referenceImageAssetIds", nullptr}}));
    EXPECT_EQ(changed["state"]["selectedId"], job["requestId"]);
    EXPECT_EQ(changed["revision"], 1);
    EXPECT_EQ(*place_result(state, job, "other", {1, 1}), changed);
}

TEST_F(Placing, PassesWhatStandsThere)
{
    EXPECT_EQ(place_beside(Json::array()), 560);
    EXPECT_EQ(place_beside(Json::array({layer(990, 50, 10, 10)})), 560) << "edges that touch";
    EXPECT_EQ(place_beside(Json::array({layer(989.5, 50, 10, 10)})), 1059.5);
    EXPECT_EQ(place_beside(Json::array({layer(600, 250, 10, 10)})), 560) << "right below";
    EXPECT_EQ(place_beside(Json::array({layer(600, 50, 10, 10, {{"visible", false}})})), 560);
    EXPECT_EQ(place_beside(Json::array({layer(1100, 50, 100, 10), layer(600, 50, 100, 10)})), 1260);
}

TEST_F(Placing, AnEnlargedPictureIsAsMuchLargerOnTheCanvas)
{
    job["source"]["sourceWidth"] = 200;
    job["outpaint"] = Json::object();
    const Json item = place(Json::array({source}))["state"]["items"][1];
    EXPECT_EQ(item["width"], 800);
    EXPECT_EQ(item["height"], 400);
}

TEST_F(Placing, ALocalEditHandsItsSelectionOn)
{
    job["source"].update({{"maskPaths", {1}}, {"featherPx", nullptr}, {"selection", {{"x", 1}}}});
    job.update({{"localSelection", true}, {"editSelection", {{"x", 2}}}});
    const Json item = place(Json::array({source}))["state"]["items"][1];
    EXPECT_EQ(item["selection"], Json({{"x", 2}}));
    EXPECT_EQ(item["maskPaths"], Json({1}));
    EXPECT_FALSE(item.contains("featherPx"));
}

TEST_F(Placing, KeepsTheNumberOfLayers)
{
    const std::string full = "400  画布已达到 200 个图层，请移除无用图层后重试";
    Json layers(198, layer(0, 900, 1, 1));
    const Json shown = place(layers);
    ASSERT_EQ(shown["state"]["items"].size(), 200u);
    EXPECT_EQ(shown["state"]["items"][198]["id"], source["id"]) << "the removed source comes back";
    EXPECT_EQ(shown["state"]["items"][198]["visible"], false);

    layers.push_back(layer(0, 900, 1, 1));
    EXPECT_EQ(refusal_of([&] { place(layers); }), full);
    EXPECT_EQ(read_json_guarded(state.canvas_file(canvas)), canvas);
}

}
