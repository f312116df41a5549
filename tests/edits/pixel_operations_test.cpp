#include "edits/pixel_operations.h"

#include <gtest/gtest.h>

#include "support/picture_canvas.h"

namespace {

Json rect(int x, int y, int width, int height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

struct PixelOperations : PictureCanvas { };

TEST_F(PixelOperations, CropStoresTheRectangle)
{
    const Json before = *read_canvas_file(state, canvas["id"].get<std::string>());
    const auto [status, answer] = post("crop", {{"rect", rect(5, 4, 20, 7)}});
    ASSERT_EQ(status, 201) << answer;
    EXPECT_EQ(answer["width"], 20);
    const Image image = result(answer["asset"]["id"]);
    ASSERT_EQ(image.height(), 7u);
    EXPECT_EQ(image.at(0, 0)[0], 0x50);
    EXPECT_EQ(image.at(9, 1)[0], 255);
    EXPECT_EQ(image.at(10, 1)[3], 0x80);
    EXPECT_EQ(*read_canvas_file(state, canvas["id"].get<std::string>()), before);
}

TEST_F(PixelOperations, ExtractCutsTheSelectionOut)
{
    place({{"selection", rect(4, 4, 16, 16)}, {"baseSelection", rect(10, 0, 30, 30)}});
    const auto [status, answer] = post("extract", {{"sourceAssetId", "ignored"}});
    ASSERT_EQ(status, 201) << answer;
    const Image image = result(answer["asset"]["id"]);
    ASSERT_EQ(image.width(), 16u);
    EXPECT_EQ(image.at(5, 5)[3], 0);
    EXPECT_EQ(image.at(5, 5)[0], 255);
    EXPECT_EQ(image.at(6, 5)[3], 255);
    EXPECT_EQ(image.at(15, 5)[3], 0x80);
}

TEST_F(PixelOperations, MagicWandChangesTheSelection)
{
    const Json click = {{"x", 7}, {"y", 7}, {"tolerance", 10}, {"mode", "add"}};
    const auto [status, answer] = post("magic-wand", click);
    ASSERT_EQ(status, 200) << answer;
    EXPECT_EQ(answer["selection"], rect(5, 5, 16, 16));
    const Image mask = result(answer["rasterMaskAssetId"]);
    EXPECT_EQ(mask.at(14, 14)[3], 255);
    EXPECT_EQ(mask.at(15, 14)[3], 0);

    // The mask becomes the item's selection, and the same click removes it again.
    place({{"selection", answer["selection"]}, {"selectionBase", "empty"},
        {"rasterMaskAssetId", answer["rasterMaskAssetId"]}});
    Json again = click;
    again["mode"] = "subtract";
    const std::size_t assets = count_assets();
    EXPECT_EQ(post("magic-wand", again),
        (std::pair<int, Json>(200, {{"rasterMaskAssetId", nullptr}, {"selection", nullptr}})));
    EXPECT_EQ(count_assets(), assets);
}

TEST_F(PixelOperations, MaskCompositeShowsTheResultInsideTheSelection)
{
    const Json generated = put(Image(40, 30, 0xFF0000FF));
    const auto [status, answer] = post(
        "mask-composite", {{"resultAssetId", generated}, {"mask", {{"selection", rect(0, 0, 10, 30)}}}});
    ASSERT_EQ(status, 201) << answer;
    EXPECT_EQ(answer["height"], 30);
    const Image image = result(answer["asset"]["id"]);
    EXPECT_EQ(image.at(9, 10)[1], 0);
    EXPECT_EQ(image.at(10, 10)[1], 255);
    EXPECT_EQ(image.at(20, 10)[3], 0x80);
}

TEST_F(PixelOperations, RefusalsStoreNothing)
{
    const Json wide = put(picture(41));
    const Json all = {{"selection", rect(0, 0, 40, 30)}};
    const Json click = {{"x", 7}, {"y", 7}, {"tolerance", 10}, {"mode", "add"}};
    const auto clicked = [&](const char* key, Json value) {
        Json body = click;
        body[key] = std::move(value);
        return body;
    };
    const struct {
        const char* operation;
        Json body;
        int status;
        const char* error;
    } cases[] = {
        {"crop", {{"sourceItemId", "other"}}, 404, "图片不存在"},
        {"crop", {{"sourceItemId", 5}}, 400, "参数 sourceItemId 无效"},
        {"crop", {{"sourceAssetId", "old"}}, 409, "图片已更新，请重新裁切"},
        {"crop", {{"rect", rect(30, 0, 11, 5)}}, 400, "选区超出图片范围"},
        {"crop", Json::object(), 400, "参数 x 无效"},
        {"extract", Json::object(), 400, "请先建立选区"},
        {"magic-wand", {{"sourceAssetId", nullptr}}, 409, "原图版本已变化"},
        {"magic-wand", clicked("tolerance", 101), 400, "魔棒参数无效"},
        {"magic-wand", clicked("tolerance", 1.5), 400, "参数 tolerance 无效"},
        {"magic-wand", clicked("mode", "replace"), 400, "魔棒参数无效"},
        {"magic-wand", clicked("y", 30), 400, "魔棒参数无效"},
        {"magic-wand", clicked("x", "7"), 400, "参数 x 无效"},
        {"mask-composite", {{"sourceAssetId", "old"}}, 409, "原图版本已变化"},
        {"mask-composite", {{"mask", all}}, 400, "参数 resultAssetId 无效"},
        {"mask-composite", {{"mask", all}, {"resultAssetId", wide}}, 400, "生成结果与原图尺寸不一致"},
        {"mask-composite", {{"resultAssetId", source}}, 400, "请先建立选区"},
    };
    const std::size_t assets = count_assets();
    for (const auto& [operation, body, status, error] : cases) {
        EXPECT_EQ(post(operation, body), (std::pair<int, Json>(status, {{"error", error}})))
            << operation << body;
    }
    EXPECT_EQ(count_assets(), assets);
}

}
