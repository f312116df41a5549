#include "retouch/outpaint_frame.h"

#include <array>

#include <gtest/gtest.h>

#include "support/errors.h"

namespace {

Json offsets(Json left, Json right, Json top, Json bottom)
{
    return {{"left", left}, {"right", right}, {"top", top}, {"bottom", bottom}};
}

TEST(OutpaintFrame, ChecksOffsets)
{
    const std::string none = "请先扩展至少一边，单边最多 4096 像素";
    struct Case {
        std::uint32_t width, height;
        Json offsets;
        std::string refusal;
    };
    const Case cases[] = {
        {1000, 800, offsets(0, 0, 0, 0), none},
        {1000, 800, offsets(0, 4096, 0, 0), ""},
        {1000, 800, offsets(0, 4097, 0, 0), none},
        {8000, 10000, offsets(1, 0, 0, 0), "扩图后的像素总量过大"},
        {UINT32_MAX, 1, offsets(1, 0, 0, 0), "扩图范围无效"},
        {100, 100, offsets(1, 12.0, "12", 0), "参数 right 无效"},
        {100, 100, offsets(1, 1, -1, 0), "参数 top 无效"},
        {100, 100, nullptr, "参数 left 无效"},
    };
    for (const auto& [width, height, value, text] : cases) {
        EXPECT_EQ(error_of([&] { validate_outpaint_offsets(width, height, value); }), text) << value;
    }
    const OutpaintFrame frame = validate_outpaint_offsets(100, 50, offsets(1, 2, 3, 4));
    EXPECT_EQ(
        (std::array{frame.width, frame.height, frame.left, frame.top}), (std::array{103u, 57u, 1u, 3u}));
}

TEST(OutpaintFrame, ScalesToTheService)
{
    struct Case {
        std::uint32_t width, height;
        Json offsets, result; // source width and height, offsets
    };
    const Case cases[] = {
        {300, 200, offsets(10, 0, 0, 0), {768, 512, offsets(26, 0, 0, 0)}},
        {300, 200, offsets(1, 0, 0, 0), {768, 512, offsets(3, 0, 0, 0)}},
        {6000, 4000, offsets(0, 0, 1, 0), {4096, 2731, offsets(0, 0, 1, 0)}},
        {1000, 1000, offsets(0, 2999, 0, 0), {1000, 1000, offsets(0, 2999, 0, 0)}},
        {1024, 512, offsets(512, 512, 0, 0), {1024, 512, offsets(512, 512, 0, 0)}}, // 4:1 exactly
    };
    for (const auto& [width, height, value, result] : cases) {
        const Json expected = {
            {"version", 1}, {"sourceWidth", result[0]}, {"sourceHeight", result[1]}, {"offsets", result[2]}};
        EXPECT_EQ(build_outpaint_geometry(width, height, value), expected);
    }
    const std::string too_far = "每个方向的总扩展范围需小于原图对应边长的 3 倍，原图长短边比例不能超过 8:1";
    EXPECT_EQ(error_of([] { build_outpaint_geometry(1000, 1000, offsets(0, 3000, 0, 0)); }), too_far);
    EXPECT_EQ(error_of([] { build_outpaint_geometry(4500, 500, offsets(0, 1, 0, 0)); }), too_far);
    EXPECT_EQ(error_of([] { build_outpaint_geometry(1024, 512, offsets(512, 513, 0, 0)); }),
        "扩图结果的长短边比例不能超过 4:1，请同时增加另一方向的范围");
}

}
