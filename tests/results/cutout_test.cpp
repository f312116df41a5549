#include "results/cutout.h"

#include <gtest/gtest.h>

#include "image/encode.h"
#include "support/errors.h"
#include "support/journals.h"

namespace {

const std::string no_mask = "抠图失败，模型没有返回有效的黑白蒙版，请换用支持透明背景的模型";

/// Left half black, right half white, `coloured` pixels red.
Image make_mask(std::uint32_t width, std::uint32_t height, std::size_t coloured = 0)
{
    Image mask(width, height, 0x000000FF);
    for (std::uint32_t y = 0; y < height; ++y) {
        std::fill_n(mask.at(width / 2, y), (width - width / 2) * 4, 255);
    }
    for (std::size_t i = 0; i < coloured; ++i) mask.bytes()[i * 4] = 200;
    return mask;
}

class Cutouts : public testing::Test {
protected:
    Cutouts() { save_work_file(state, "uploads/source.png", encode_png(Image(100, 50, 0x336699C8))); }

    std::string apply(const char* operation, Image picture)
    {
        const Json journal{
            {"nativeOptions", {{"imageOperation", operation}}}, {"inputAssets", {{{"filePath", source}}}}};
        return error_of([&] {
            apply_cutout(state, journal, picture);
            result = std::move(picture);
        });
    }

    JournalState state;
    std::string source = "uploads/source.png";
    Image result;
};

TEST_F(Cutouts, ApplyTheMaskOfTheModelToTheSource)
{
    ASSERT_EQ(apply("cutout-mask", make_mask(200, 100)), "");
    ASSERT_EQ(result.width(), 100u);
    EXPECT_EQ(result.at(10, 10)[3], 0);
    EXPECT_EQ(result.at(90, 10)[3], 0xC8);
    EXPECT_EQ(result.at(90, 10)[1], 0x66);
}

TEST_F(Cutouts, KeepThePixelsOfALargerPhoto)
{
    Image photo(400, 200, 0x204060FF);
    for (std::uint32_t y = 50; y < 150; ++y) {
        for (std::uint32_t x = 100; x < 200; ++x) std::copy_n("\xC0\x90\x60", 3, photo.at(x, y));
    }
    save_work_file(state, source, encode_png(photo));
    const auto paint_subject = [](std::uint32_t left) {
        Image answer(100, 50, 0x00000000);
        for (std::uint32_t y = 13; y < 37; ++y) {
            for (std::uint32_t x = left; x < left + 24; ++x)
                std::copy_n("\xC4\x92\x5E\xFF", 4, answer.at(x, y));
        }
        return answer;
    };
    ASSERT_EQ(apply("remove-bg", paint_subject(25)), "");
    ASSERT_EQ(result.width(), 400u);
    EXPECT_EQ(std::string(result.at(150, 100), result.at(150, 100) + 4), "\xC0\x90\x60\xFF");
    EXPECT_EQ(result.at(300, 100)[3], 0);

    // A subject that the model has moved is not in the photo's place.
    ASSERT_EQ(apply("remove-bg", paint_subject(50)), "");
    EXPECT_EQ(result.width(), 100u);
}

TEST_F(Cutouts, AreRefusedWithTheirReason)
{
    EXPECT_EQ(apply("cutout-mask", make_mask(210, 100)), "");
    EXPECT_EQ(
        apply("cutout-mask", make_mask(212, 100)), "抠图失败，蒙版比例与原图不符，请换用支持透明背景的模型");
    EXPECT_EQ(apply("cutout-mask", make_mask(200, 100, 400)), "");
    EXPECT_EQ(apply("cutout-mask", make_mask(200, 100, 401)), no_mask);
    EXPECT_EQ(apply("cutout-mask", Image(200, 100, 0xFFFFFFFF)), no_mask);
    EXPECT_EQ(apply("cutout-mask", Image(200, 100, 0x808080FF)), no_mask);

    EXPECT_EQ(
        apply("remove-bg", Image(4, 4, 0x336699FF)), "抠图结果没有透明像素，请换用支持透明背景的模型或线路");
    EXPECT_EQ(
        apply("remove-bg", Image(4, 4, 0x33669900)), "抠图结果完全透明，未保留主体，请检查选点或更换模型");
    EXPECT_EQ(apply("remove-bg", Image(4, 4, 0x33669901)), "");
    EXPECT_EQ(apply("", Image(4, 4, 0x336699FF)), "");

    source = "uploads/gone.png";
    EXPECT_EQ(apply("cutout-mask", make_mask(200, 100)), "抠图原图无法读取，无法合成蒙版");
    source = "";
    EXPECT_EQ(apply("cutout-mask", make_mask(200, 100)), "抠图缺少原图，无法合成蒙版");
}

}
