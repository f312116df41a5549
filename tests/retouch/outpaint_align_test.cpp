#include "retouch/outpaint_align.h"

#include <array>
#include <cmath>
#include <cstring>
#include <random>

#include <gtest/gtest.h>

#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/resample.h"
#include "retouch/outpaint_colours.h"
#include "retouch/registration.h"
#include "support/errors.h"
#include "support/folder.h"
#include "support/places.h"

namespace {

Json offsets(int left, int right, int top, int bottom)
{
    return {{"left", left}, {"right", right}, {"top", top}, {"bottom", bottom}};
}

/// Waves of several lengths: every place looks different. `zoom` and the shift change what is seen, about
/// the middle of the picture.
Image landscape(
    std::uint32_t width, std::uint32_t height, double zoom = 1, double dx = 0, double dy = 0, int darker = 0)
{
    Image image(width, height);
    for (std::uint32_t j = 0; j < height; ++j) {
        for (std::uint32_t i = 0; i < width; ++i) {
            const double x = (i - width / 2.0 - dx) / zoom + width / 2.0;
            const double y = (j - height / 2.0 - dy) / zoom + height / 2.0;
            const double wave = std::sin(x / 17) * std::cos(y / 23) + std::sin((x * 2 + y) / 41)
                + std::cos((x - y * 3) / 67);
            for (int c = 0; c < 3; ++c) image.at(i, j)[c] = to_byte(130 + wave * (25 + c * 5) - darker);
            image.at(i, j)[3] = 255;
        }
    }
    return image;
}

double difference(const Image& left, const Image& right)
{
    double sum = 0;
    for (std::size_t i = 0; i < left.bytes().size(); ++i) sum += std::abs(left.bytes()[i] - right.bytes()[i]);
    return sum / double(left.bytes().size());
}

/// Grey things on a light ground, with grain.
Image draw_things(const Json& things, std::uint32_t width, std::uint32_t height, int dx, int dy)
{
    Image image(width, height, 0xBEBEBEFF);
    for (const Json& thing : things) {
        for (int y = 0; y < int(height); ++y) {
            for (int x = 0; x < int(width); ++x) {
                const int i = x - dx - thing[0].get<int>(), j = y - dy - thing[1].get<int>();
                if (i >= 0 && j >= 0 && i < thing[2] && j < thing[3])
                    std::memset(image.at(std::uint32_t(x), std::uint32_t(y)), thing[4].get<int>(), 3);
            }
        }
    }
    std::minstd_rand random(std::uint32_t(width + dx));
    for (std::size_t i = 0; i < image.bytes().size(); i += 4) {
        const auto grain = std::uint8_t(random() >> 8 & 7);
        for (std::size_t c = i; c < i + 3; ++c) image.bytes()[c] += grain;
    }
    return image;
}

TEST(OutpaintAlign, FindsWhereThePictureLiesAsThePageDoes)
{
    // The page's tests read the same file for what is painted within a picture.
    const Json cases = parse_json(file_text(support::source_dir() + "/tests/retouch/shifts.json"));
    ASSERT_FALSE(cases.empty());
    for (const Json& one : cases) {
        const Image source = draw_things(one["things"], 300, 200, 0, 0);
        const int dx = one["moved"][0], dy = one["moved"][1];
        const Image frame = draw_things(one["things"], 340, 240, 20 + dx, 20 + dy);
        const auto found = find_registration(frame, source, 20, 20).value_or(RegistrationTransform());
        EXPECT_NEAR(found.offset_x, one["found"][0], 1) << one["name"];
        EXPECT_NEAR(found.offset_y, one["found"][1], 1) << one["name"];
    }
}

TEST(OutpaintAlign, BlendsOnlyExpandedSides)
{
    const std::string source = encode_png(Image(8, 8, 0x646464FF)),
                      result = encode_png(Image(16, 8, 0xC8C8C8FF));
    const auto row = [&](Json options, bool feather) {
        const Image image
            = decode_image_limited(align_outpaint_result(source, result, options, nullptr, feather));
        std::string text;
        for (std::uint32_t x = 4; x < 10; ++x) text += std::to_string(image.at(x, 0)[0]) + " ";
        return text;
    };
    Json options = offsets(0, 8, 0, 0);
    EXPECT_EQ(row(options, true), "100 100 100 150 200 200 "); // an eighth of the side: 1 pixel
    options["featherPercent"] = 25;
    EXPECT_EQ(row(options, true), "100 100 116 184 200 200 ");
    EXPECT_EQ(row(options, false), "100 100 100 100 200 200 ");
    options["featherPercent"] = 0;
    EXPECT_EQ(row(options, true), "100 100 100 100 200 200 ");
    options["featherPercent"] = 25.0001;
    EXPECT_EQ(error_of([&] { row(options, true); }), "边缘柔和度无效");
}

TEST(OutpaintAlign, FitsTheResultByWhatWasSubmitted)
{
    // Submitted: a margin of 10 left of a source of 20 × 20. The answer has twice that size: a white margin,
    // then black.
    Image result(60, 40, 0x000000FF);
    for (std::uint32_t y = 0; y < 40; ++y) std::memset(result.row(y), 255, 20 * 4);
    const Image source(10, 10, 0x808080FF);
    const auto fit = [&](const Image& answer, const Json& options, const Json& geometry) {
        return decode_image_limited(
            align_outpaint_result(encode_png(source), encode_png(answer), options, geometry, false));
    };
    const Json geometry
        = {{"version", 1}, {"sourceWidth", 20}, {"sourceHeight", 20}, {"offsets", offsets(10, 0, 0, 0)}};
    const Image frame = fit(result, offsets(5, 0, 0, 0), geometry);
    ASSERT_EQ(frame.width(), 15u);
    EXPECT_EQ(frame.at(4, 5)[0], 255); // no black from the source's part
    EXPECT_EQ(frame.at(5, 5)[0], 128);

    const Json letterbox
        = {{"width", 60}, {"height", 40}, {"left", 10}, {"top", 20}, {"frameWidth", 40}, {"frameHeight", 20}};
    EXPECT_EQ(fit(result, offsets(10, 0, 0, 0), letterbox).at(1, 1)[0], 255);
    EXPECT_EQ(fit(result, offsets(10, 0, 0, 0), letterbox).at(9, 1)[0], 0);

    const std::string wrong_ratio = "扩图结果比例与提交画幅不一致，无法准确对齐原图";
    const Image wide(406, 200, 0xFF); // 1.5 % wider than the frame of 20 × 10
    const Json to_right = offsets(0, 10, 0, 0);
    Json other_version = geometry, whole_letterbox = letterbox;
    other_version["version"] = 1.0;
    whole_letterbox["frameWidth"] = 51;
    const auto refusal = [&](const Json& value) { return error_of([&] { fit(wide, to_right, value); }); };
    EXPECT_EQ(refusal(nullptr), "");
    EXPECT_EQ(refusal(other_version), ""); // counts as no geometry
    EXPECT_EQ(refusal(geometry), wrong_ratio);
    EXPECT_EQ(refusal(whole_letterbox), "扩图画幅记录无效");
    EXPECT_EQ(error_of([&] { fit(Image(103, 50, 0), to_right, nullptr); }), wrong_ratio);
}

TEST(OutpaintAlign, FindsTheSourceInAShiftedAndScaledFrame)
{
    const Image whole = landscape(700, 500);
    const Image source = crop(whole, 150, 100, 400, 300); // its middle is the frame's middle
    const auto found = find_registration(landscape(700, 500, 1.02, 6, -4), source, 150, 100);
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->scale_x, 1.02, 0.002);
    EXPECT_NEAR(found->scale_y, 1.02, 0.002);
    EXPECT_NEAR(found->offset_x, 6, 0.6);
    EXPECT_NEAR(found->offset_y, -4, 0.6);

    EXPECT_EQ(find_registration(whole, source, 150, 100), RegistrationTransform());
    EXPECT_FALSE(find_registration(whole, Image(400, 300, 0x808080FF), 150, 100)); // flat
    EXPECT_FALSE(find_registration(whole, crop(whole, 150, 100, 400, 31), 150, 100)); // too small
    EXPECT_FALSE(find_registration(landscape(700, 500, 0.4, 90, 70), source, 150, 100)); // something else
}

TEST(OutpaintAlign, RestoresPositionAndColours)
{
    const Image whole = landscape(700, 500);
    const std::string source = encode_png(crop(whole, 150, 100, 400, 300));
    const std::string answer = encode_png(landscape(700, 500, 1.02, 6, -4, 25));
    const Image frame = decode_image_limited(
        align_outpaint_result(source, answer, offsets(150, 150, 100, 100), nullptr, true));
    EXPECT_GT(difference(decode_image_limited(answer), whole), 15);
    EXPECT_LT(difference(frame, whole), 2);
}

TEST(OutpaintColours, ContinuesThoseOfTheSource)
{
    // The frame is 30 levels too dark throughout.
    const Image whole = landscape(300, 200);
    Image frame = landscape(300, 200, 1, 0, 0, 30);
    match_block_colours(frame, crop(whole, 100, 50, 100, 100), 100, 50);
    EXPECT_LE(std::abs(frame.at(5, 5)[0] - whole.at(5, 5)[0]), 1);
    EXPECT_LE(std::abs(frame.at(299, 199)[2] - whole.at(299, 199)[2]), 1);
    // Otherwise there is a step at the source's edge, where that is soft.
    for (const std::uint32_t x : {99, 100, 199, 200})
        EXPECT_LE(std::abs(frame.at(x, 100)[0] - whole.at(x, 100)[0]), 1) << x;

    // Far away the correction ends at 40 levels; beside the source the rest of up to 48 is added.
    Image dark(1000, 100, 0x0A0A0AFF);
    match_block_colours(dark, Image(100, 100, 0x6E6E6EFF), 0, 0);
    EXPECT_EQ(dark.at(900, 50)[0], 50);
    EXPECT_NEAR(dark.at(101, 50)[0], 98, 2);

    Image untouched(100, 100, 0x0A0A0AFF);
    match_block_colours(untouched, Image(31, 33, 0x6E6E6EFF), 0, 0); // 1023 pixels
    EXPECT_EQ(untouched.at(90, 90)[0], 10);
}

}
