#include "retouch/patch.h"

#include <array>
#include <cstring>

#include <gtest/gtest.h>

#include "image/decode.h"
#include "image/encode.h"
#include "retouch/patch_settings.h"
#include "retouch/shape_error.h"
#include "support/errors.h"
#include "support/folder.h"
#include "support/places.h"

namespace {

Json rect(Json x, Json y, Json width, Json height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

std::uint32_t grey(int value)
{
    return std::uint32_t(value) * 0x01010100u | 0xFF;
}

/// A selection of 32 × 32 in the middle of 64 × 64 pixels, sent without surroundings.
Json middle(Json more = Json::object())
{
    more.update({{"selection", rect(16, 16, 32, 32)}, {"sourceWidth", 64}, {"sourceHeight", 64}});
    if (!more.contains("context")) more["context"] = rect(16, 16, 32, 32);
    return more;
}

/// The red values of one row of the finished picture.
std::vector<int> paste(
    int source, int patch, const Json& record, const Json& settings, std::uint32_t row = 32)
{
    Image image(64, 64, grey(source));
    composite_local_edit_patch(image, Image(32, 32, grey(patch)), record, settings);
    std::vector<int> values;
    for (std::uint32_t x = 0; x < 64; ++x) values.push_back(image.at(x, row)[0]);
    return values;
}

/// The page reads the same file for what it pastes itself.
TEST(LocalEdit, FadesTowardsWhatWasNotSelected)
{
    const Json cases = parse_json(file_text(support::source_dir() + "/tests/retouch/soft_edges.json"));
    ASSERT_FALSE(cases.empty());
    for (const Json& one : cases) {
        const Json& picture = one["picture"];
        Image image(picture["width"], picture["height"], grey(0));
        composite_local_edit_patch(image, Image(32, 32, grey(255)),
            {{"selection", one["selection"]}, {"context", one["selection"]},
                {"sourceWidth", picture["width"]}, {"sourceHeight", picture["height"]}},
            {{"featherPercent", one["percent"]}});
        for (const Json& place : one["shares"])
            EXPECT_EQ(image.at(place[0], place[1])[0], place[2]) << one["name"] << place;
    }
}

TEST(LocalEdit, LeavesNoRimInTransparentPlaces)
{
    Image image(64, 64, 0);
    composite_local_edit_patch(image, Image(32, 32, grey(200)), middle(), {{"featherPercent", 25}});
    const std::uint8_t* pixel = image.at(18, 32);
    EXPECT_EQ(pixel[0], 200);
    EXPECT_GT(pixel[3], 0);
    EXPECT_LT(pixel[3], 128);
}

TEST(LocalEdit, AppliesTheUsersColours)
{
    const auto adjusted = [](const char* setting, double value, std::uint32_t colour) {
        Image image(64, 64, grey(100));
        composite_local_edit_patch(
            image, Image(8, 8, colour), middle(), {{"colorAdjustments", {{setting, value}}}});
        const std::uint8_t* pixel = image.at(32, 32);
        return std::array<int, 3>{pixel[0], pixel[1], pixel[2]};
    };
    EXPECT_EQ(adjusted("brightness", 10, grey(200))[0], 220);
    EXPECT_EQ(adjusted("contrast", -50, grey(200))[0], 164);
    EXPECT_EQ(adjusted("hue", 90, grey(200)), (std::array{200, 200, 200}));
    EXPECT_EQ(adjusted("saturation", -100, 0xFF0000FF), (std::array{54, 54, 54}));
    EXPECT_EQ(adjusted("hue", 180, 0xFF0000FF), (std::array{0, 109, 109}));
}

TEST(LocalEdit, MatchesTheColoursAround)
{
    const auto matched = [](int source, int patch, Json match) {
        match["enabled"] = true;
        return paste(source, patch, middle(), {{"featherPercent", 0}, {"colorMatch", match}})[32];
    };
    EXPECT_EQ(matched(200, 140, {{"strength", 100}}), 169);
    EXPECT_EQ(matched(200, 140, {{"strength", 100}, {"mode", "strong"}}), 200);
    EXPECT_EQ(matched(200, 140, {{"strength", 0}}), 140);
    EXPECT_EQ(matched(200, 140, {{"strength", 100}, {"matchBrightness", false}}), 140);
    EXPECT_EQ(paste(200, 140, middle(), {{"colorMatch", {{"strength", 100}}}})[32], 140); // not enabled

    // The surroundings are mostly grey; a reddish patch takes after their red part.
    Image image(64, 64, grey(128));
    for (std::uint32_t y = 0; y < 64; ++y) {
        for (std::uint32_t x = 48; x < 64; ++x) std::memcpy(image.at(x, y), "\xC8\x50\x50\xFF", 4);
    }
    const Json settings
        = {{"featherPercent", 0}, {"colorMatch", {{"enabled", true}, {"strength", 100}, {"mode", "strong"}}}};
    composite_local_edit_patch(image, Image(32, 32, 0xB45A5AFF), middle(), settings);
    EXPECT_EQ(image.at(30, 30)[0], 224);
    EXPECT_EQ(image.at(30, 30)[1], 74);
}

TEST(LocalEdit, PlacesThePatchLikeAPhotoInAFrame)
{
    // Left half black, right half white, twice as wide as the context: the quarters at both ends are cut off.
    Image patch(64, 32, grey(0));
    for (std::uint32_t y = 0; y < 32; ++y) std::memset(patch.at(32, y), 255, 32 * 4);
    const auto row = [&](const Json& record, Json settings) {
        settings["featherPercent"] = 0;
        Image image(64, 64, grey(100));
        composite_local_edit_patch(image, patch, record, settings);
        std::string text;
        for (std::uint32_t x = 8; x < 56; x += 8) text += std::to_string(image.at(x + 4, 32)[0]) + " ";
        return text;
    };
    EXPECT_EQ(row(middle(), {}), "100 0 0 255 255 100 ");
    EXPECT_EQ(row(middle(), {{"alignment", {{"offsetX", 25}}}}), "100 0 0 0 255 100 ");
    EXPECT_EQ(row(middle(), {{"alignment", {{"scale", 0.25}}}}), "100 100 0 255 100 100 ");
    EXPECT_EQ(row(middle({{"maskGrowPx", 8.9}, {"context", rect(0, 0, 64, 64)}}), {}), "0 0 0 255 255 255 ");
    EXPECT_EQ(row(middle({{"maskGrowPx", -3}}), {}), "100 0 0 255 255 100 ");
}

TEST(LocalEdit, RefusesInOrder)
{
    const std::string inconsistent = "原图尺寸、选区或上下文不一致，请重新加载图片";
    const std::string wrong_shape = "模型返回图与原裁剪图比例不一致，局部图仍保留在历史中";
    const auto with = [](const char* key, Json value) {
        Json record = middle();
        record[key] = std::move(value);
        return record;
    };
    struct Case {
        Json record, settings;
        std::string text;
    };
    const Json fixed = middle({{"cropTransformVersion", 1}});
    const Json mask = middle({{"maskInpaint", true}});
    const Case cases[] = {
        {middle(), {}, ""},
        {with("selection", rect(16, 16, 15, 32)), {}, inconsistent},
        {with("selection", rect(16, 16, 16, 16)), {}, ""},
        {with("selection", rect(10.5, 16, 32, 32)), {}, "选区坐标无效"},
        {with("selection", rect(16, 16, 0, 32)), {}, "局部编辑范围无效或过大"},
        {with("selection", rect(16, 16, 32, -1)), {}, "参数 height 无效"},
        {with("context", rect(18446744073709551615u, 16, 32, 32)), {}, "局部编辑范围无效或过大"},
        {with("context", rect(17, 16, 32, 32)), {}, inconsistent},
        {with("context", rect(-5, -5, 99, 99)), {}, ""},
        {with("sourceWidth", 63), {}, inconsistent},
        {fixed, {{"alignment", {{"scale", 1.1}}}}, "此局部裁剪使用固定变换，不能调整回贴对齐"},
        {fixed, {{"alignment", {{"scale", 1}, {"offsetX", 0}}}}, ""},
        {middle(), {{"featherPercent", 25.5}}, "羽化比例必须介于 0% 和 25%"},
        {middle(), {{"colorMatch", true}, {"featherPercent", 99}}, "配色设置无效"},
        {middle({{"maskInpaint", true}, {"compositeBounds", rect(50, 0, 9, 9)}}), {}, "局部编辑合成范围无效"},
        {middle({{"maskInpaint", true}, {"compositeBounds", "none"}}), {}, ""},
    };
    for (const auto& [record, settings, text] : cases) {
        EXPECT_EQ(error_of([&] { check_local_edit(record, settings, 64, 64); }), text) << record << settings;
        Image image(64, 64, grey(1));
        const Image patch(32, 32, grey(2));
        EXPECT_EQ(error_of([&] { composite_local_edit_patch(image, patch, record, settings); }), text);
    }

    Image image(64, 64, grey(1));
    const auto shape = [&](std::uint32_t height, const Json& record) {
        return error_of([&] {
            composite_local_edit_patch(image, Image(1024, height, 0), record, {{"featherPercent", 99}});
        });
    };
    EXPECT_EQ(shape(1030, mask), wrong_shape); // before the feather is looked at
    EXPECT_EQ(shape(1028, mask), "羽化比例必须介于 0% 和 25%");
    EXPECT_EQ(shape(1028, middle({{"maskInpaint", true}, {"cropTransformVersion", 1}})), wrong_shape);
    EXPECT_THROW(composite_local_edit_patch(image, Image(9, 1, 0), mask, {}), ResultShapeError);
}

TEST(LocalEdit, WorksOnFiles)
{
    const std::string png = composite_local_edit_patch(
        encode_png(Image(64, 64, grey(100))), encode_png(Image(32, 32, grey(200))), middle(), middle());
    EXPECT_EQ(decode_image_limited(png).at(32, 32)[0], 200);
}

TEST(LocalEdit, SettingsKeepWhatWasGiven)
{
    EXPECT_EQ(json_value_to_string(normalize_patch_settings(
                  {{"featherPercent", 5}, {"colorAdjustments", {{"hue", 180}}}, {"alignment", "x"}})),
        R"({"alignment":{"offsetX":0,"offsetY":0,"scale":1},"colorAdjustments":{"brightness":0,"contrast":0,"hue":180.0,"saturation":0},"featherPercent":5.0})");
    EXPECT_EQ(json_value_to_string(
                  normalize_color_match({{"strength", 9}, {"reference", rect(0, 0, 8, 8)}}, 8, 8, true)),
        R"({"enabled":true,"matchBrightness":true,"matchSaturation":true,"matchTemperature":true,"mode":"natural","reference":{"height":8,"width":8,"x":0,"y":0},"strength":9.0})");
    EXPECT_EQ(normalize_color_match(nullptr, 8, 8, false)["strength"], 72);

    struct Case {
        std::function<void()> action;
        std::string text;
    };
    const auto match = [](Json value) { return [value] { normalize_color_match(value, 8, 8, true); }; };
    const auto colours = [](Json value) { return [value] { normalize_color_adjustments(value); }; };
    const auto align = [](Json value) { return [value] { normalize_patch_alignment(value); }; };
    const Case cases[] = {
        {[] { normalize_patch_settings({{"featherPercent", 26}}); }, "柔化比例必须介于 0 和 25"},
        {[] { normalize_patch_settings(nullptr); }, "柔化比例必须介于 0 和 25"},
        {colours({{"hue", 181}}), "亮度、对比度、饱和度或色相范围无效"},
        {colours({{"brightness", nullptr}}), "亮度、对比度、饱和度或色相范围无效"},
        {align({{"scale", 4}}), ""},
        {align({{"scale", 0.24}}), "回贴对齐参数无效"},
        {match(true), "配色设置无效"},
        {match({{"enabled", "yes"}}), "配色开关必须是布尔值"},
        {match({{"mode", "reference"}}), "配色模式无效"},
        {match({{"strength", 100.5}}), "配色强度必须介于 0 和 100"},
        {match({{"reference", "area"}}), ""},
        {match({{"reference", rect(0, 0, 9, 8)}}), "配色参考区域必须位于原图内"},
    };
    for (const auto& [action, text] : cases) EXPECT_EQ(error_of(action), text);
}

}
