/*
 * Runs small made-up images through resample and compares the pixels with results worked out by
 * hand, or with properties that hold for any correct filter. The helpers turn a list of grey
 * values into an image one row high and read one channel back. Larger images then check both axes
 * against each other and the colour at transparent edges. The last test covers only the arithmetic
 * of fit_within.
 */
#include "image/resample.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

/// One row of grey pixels.
Image grey_row(const std::vector<int>& values)
{
    Image image(std::uint32_t(values.size()), 1);
    for (std::size_t i = 0; i < image.bytes().size(); ++i) {
        // A pixel has four bytes, so i / 4 is its index in values; the fourth byte is alpha and
        // stays opaque.
        image.bytes()[i] = std::uint8_t(i % 4 == 3 ? 255 : values[i / 4]);
    }
    return image;
}

std::vector<int> first_channel(const Image& image)
{
    std::vector<int> values;
    for (std::uint32_t x = 0; x < image.width(); ++x) values.push_back(image.at(x, 0)[0]);
    return values;
}

TEST(Resample, FiltersAlongOneRow)
{
    struct Case {
        Filter filter;
        std::vector<int> source, result;
    };
    // The length of the result sets the new width. Area from 3 to 2 pixels: each new one covers
    // 1.5 old ones, so (0 + 90 / 2) / 1.5 = 30 and (90 / 2 + 30) / 1.5 = 50.
    const Case cases[] = {
        {Filter::nearest, {10, 20, 30}, {20}},
        {Filter::nearest, {10, 20}, {10, 10, 20, 20}},
        {Filter::nearest, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {1, 5, 8}},
        {Filter::triangle, {0, 100}, {0, 25, 75, 100}},
        {Filter::triangle, {0, 0, 100, 100}, {14, 86}}, // weights 1, 3, 3 before the edge
        {Filter::area, {0, 100, 50, 60}, {50, 55}},
        {Filter::area, {0, 90, 30}, {30, 50}},
        {Filter::area, {0, 100}, {0, 25, 75, 100}},
        {Filter::lanczos3, {77, 77, 77, 77, 77}, {77, 77, 77}},
    };
    for (const auto& [filter, source, expected] : cases) {
        EXPECT_EQ(
            first_channel(resample(grey_row(source), std::uint32_t(expected.size()), 1, filter)), expected);
    }
    // Unlike the others, this filter overshoots on both sides of an edge.
    const auto edge = first_channel(resample(grey_row({50, 50, 50, 200, 200, 200}), 12, 1, Filter::lanczos3));
    EXPECT_LT(edge[4], 50);
    EXPECT_GT(edge[7], 200);
    // The step is symmetric about 125, so pixels at equal distance from its middle must add up to
    // 50 + 200.
    for (std::size_t i = 0; i < 6; ++i) EXPECT_NEAR(edge[i] + edge[11 - i], 250, 1) << i;
}

TEST(Resample, RowsAndColumnsAreTreatedAlike)
{
    Image image(37, 37), turned(37, 37);
    for (std::uint32_t y = 0; y < 37; ++y) {
        for (std::uint32_t x = 0; x < 37; ++x) {
            for (int i = 0; i < 4; ++i) {
                const std::uint32_t value = x * x * 3 + y * (7 + i);
                // The colours wrap at 256 and so make sharp jumps, while alpha stays between 192
                // and 255, so that no pixel loses its colour by being transparent.
                image.at(x, y)[i] = turned.at(y, x)[i] = std::uint8_t(i == 3 ? 255 - value % 64 : value);
            }
        }
    }
    for (const Filter filter : {Filter::nearest, Filter::triangle, Filter::lanczos3, Filter::area}) {
        // One call enlarges x and shrinks y at once, the other does the reverse on the transposed
        // image. A difference of 1 is left for rounding.
        const Image wide = resample(image, 90, 11, filter);
        const Image high = resample(turned, 11, 90, filter);
        for (std::uint32_t y = 0; y < 11; ++y) {
            for (std::uint32_t x = 0; x < 90; ++x) {
                for (int i = 0; i < 4; ++i) ASSERT_NEAR(wide.at(x, y)[i], high.at(y, x)[i], 1);
            }
        }
    }
}

TEST(Resample, WhatIsHiddenLeavesNoRim)
{
    // Red on the left; nothing to be seen on the right, with black, white or green below.
    for (const std::uint32_t hidden : {0x00000000u, 0xFFFFFF00u, 0x00FF0000u}) {
        Image cut_out(90, 90, hidden);
        for (std::uint32_t y = 0; y < 90; ++y) {
            // The edge at 44 falls inside a new pixel at both sizes: at 30, pixel 14 covers
            // columns 42 to 44, two of them red. An edge at 45 would fall between two pixels there
            // and leave the area filter nothing to mix.
            for (std::uint32_t x = 0; x < 44; ++x) std::memcpy(cut_out.at(x, y), "\xC8\x14\x0A\xFF", 4);
        }
        // Nearest is left out because it mixes no pixels, so the count of half-transparent ones
        // would stay at 0.
        for (const Filter filter : {Filter::triangle, Filter::lanczos3, Filter::area}) {
            for (const std::uint32_t side : {30u, 97u}) {
                const Image image = resample(cut_out, side, side, filter);
                int between = 0;
                for (std::uint32_t x = 0; x < side; ++x) {
                    const std::uint8_t* const pixel = image.at(x, side / 2);
                    if (pixel[3] < 8) continue; // rounding shows
                    between += pixel[3] < 255;
                    EXPECT_NEAR(pixel[0], 200, 1) << x;
                    EXPECT_NEAR(pixel[1], 20, 1) << x;
                    EXPECT_NEAR(pixel[2], 10, 1) << x;
                }
                EXPECT_GT(between, 0);
                EXPECT_EQ(image.at(side - 1, 0)[3], 0);
            }
        }
    }
}

// The sides share one factor, which may also enlarge: 10 by 20 grows by 25.6 to 256 by 512. A side
// that would round to 0 is kept at 1.
TEST(Resample, FitsIntoABox)
{
    const auto fit = [](int width, int height, int box_width, int box_height) {
        const FittedSize size = fit_within(width, height, box_width, box_height);
        return std::pair(size.width, size.height);
    };
    EXPECT_EQ(fit(4000, 3000, 512, 512), (std::pair(512u, 384u)));
    EXPECT_EQ(fit(10, 20, 512, 512), (std::pair(256u, 512u)));
    EXPECT_EQ(fit(5000, 1, 512, 512), (std::pair(512u, 1u)));
}

}
