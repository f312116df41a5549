#include "retouch/blend.h"

#include <algorithm>
#include <cstring>
#include <random>

#include <gtest/gtest.h>

#include "image/encode.h"
#include "retouch/magic_wand.h"
#include "support/errors.h"

namespace {

Json everything(int width, int height)
{
    return {{"selection", {{"x", 0}, {"y", 0}, {"width", width}, {"height", height}}}};
}

TEST(Blend, ShowsTheResultInsideTheSelection)
{
    const std::string source = encode_png(Image(20, 20, 0x0A141E28)),
                      result = encode_png(Image(20, 20, 0xC8C8C8FF));
    const auto colour = [&](const Json& selection) {
        const Image blended = blend_result_through_selection(source, result, selection, std::nullopt);
        const std::uint8_t* p = blended.at(10, 10);
        return std::uint32_t(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3];
    };
    Json nothing = everything(20, 20);
    nothing["selectionBase"] = "empty";
    EXPECT_EQ(colour(everything(20, 20)), 0xC8C8C8FFu);
    EXPECT_EQ(colour(nothing), 0x0A141E28u);
    EXPECT_EQ(error_of([&] { colour(nullptr); }), "请先建立选区");
    EXPECT_EQ(error_of([&] {
        blend_result_through_selection(
            source, encode_png(Image(21, 20, 0)), everything(20, 20), std::nullopt);
    }),
        "生成结果与原图尺寸不一致");

    const auto half = [](std::uint32_t below) {
        Image image(20, 20, 0xC8C8C8FF);
        blend_through_mask(Image(20, 20, below), image, SelectionMask(20, 20, 128));
        return std::pair(int(image.at(3, 3)[0]), int(image.at(3, 3)[3]));
    };
    EXPECT_EQ(half(0x0A141EFF), std::pair((10 * 127 + 200 * 128 + 127) / 255, 255));
    EXPECT_EQ(half(0x0A141E00), std::pair(200, 128)); // the colour that lies hidden there does not count
}

TEST(MagicWand, FillsWhatIsConnected)
{
    std::mt19937 random(11);
    for (int round = 0; round < 60; ++round) {
        const std::uint32_t width = 16 + random() % 30, height = 16 + random() % 30;
        Image image(width, height, 0x505050FF);
        for (std::size_t i = 0; i < image.pixel_count(); ++i) {
            if (random() % 10 < 4) image.bytes()[i * 4 + random() % 3] = 0x50 + 21;
        }
        const std::uint32_t x = random() % width, y = random() % height;
        const bool subtract = round % 2;
        const SelectionMask filled
            = magic_wand_fill(image, x, y, 20, subtract, SelectionMask(width, height, 7));

        // Step by step from the first pixel, as a simple fill does it.
        const auto matches = [&](std::uint32_t i, std::uint32_t j) {
            for (int c = 0; c < 3; ++c) {
                if (std::abs(image.at(i, j)[c] - image.at(x, y)[c]) > 20) return false;
            }
            return true;
        };
        SelectionMask expected(width, height, 7);
        std::vector<std::pair<std::uint32_t, std::uint32_t>> queue{{x, y}};
        const std::uint8_t value = subtract ? 0 : 255;
        while (!queue.empty()) {
            const auto [i, j] = queue.back();
            queue.pop_back();
            if (i >= width || j >= height || expected.row(j)[i] == value || !matches(i, j)) continue;
            expected.row(j)[i] = value;
            queue.insert(queue.end(), {{i - 1, j}, {i + 1, j}, {i, j - 1}, {i, j + 1}});
        }
        ASSERT_EQ(filled.values, expected.values) << round;
    }
}

TEST(MagicWand, TakesGrainAlongAndLeavesHairsOut)
{
    Image image(40, 20, 0x808080FF);
    const auto darken = [&](std::initializer_list<std::pair<std::uint32_t, std::uint32_t>> places) {
        for (const auto& [x, y] : places) image.at(x, y)[0] = 20;
    };
    darken({{0, 0}, {8, 4}, {10, 4}, {9, 5}, {9, 6}});
    darken({{20, 4}, {21, 5}, {22, 6}, {23, 7}, {24, 8}});
    const SelectionMask filled = magic_wand_fill(image, 5, 15, 20, false, SelectionMask(40, 20));
    EXPECT_EQ(std::ranges::count(filled.values, 0), 5);
    for (std::uint32_t i = 0; i < 5; ++i) EXPECT_EQ(filled.row(4 + i)[20 + i], 0);
}

TEST(MagicWand, Refusals)
{
    const auto refusal
        = [](std::uint32_t width, std::uint32_t height, std::uint32_t x, std::uint32_t mask_width) {
              return error_of([&] {
                  magic_wand_fill(Image(width, height, 0), x, 0, 0, false, SelectionMask(mask_width, height));
              });
          };
    EXPECT_EQ(refusal(16, 200, 15, 16), "");
    EXPECT_EQ(refusal(15, 200, 0, 15), "魔棒参数无效");
    EXPECT_EQ(refusal(16, 200, 16, 16), "魔棒参数无效");
    EXPECT_EQ(refusal(16, 200, 0, 17), "魔棒参数无效");
}

}
