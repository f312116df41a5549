#include "retouch/subject_edge.h"

#include <cmath>
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "image/draw.h"
#include "image/resample.h"

namespace {

constexpr std::uint32_t side = 480, scale = 4;
constexpr double radius = 150;

/// How much of a pixel a disc in the middle of the picture covers.
double covered(double x, double y)
{
    return std::clamp(radius - std::hypot(x - side / 2.0, y - side / 2.0) + 0.5, 0.0, 1.0);
}

/// The disc before a light wall, with a camera's grain. `colour_of` says how light it is where.
Image make_photo(const std::function<double(std::uint32_t x)>& colour_of)
{
    Image photo(side, side, 0x000000FF);
    std::minstd_rand random;
    for (std::uint32_t y = 0; y < side; ++y) {
        for (std::uint32_t x = 0; x < side; ++x) {
            const double share = covered(x + 0.5, y + 0.5);
            const double level = colour_of(x) * share + 225 * (1 - share) + double(random() >> 8 & 7) - 3.5;
            std::fill_n(photo.at(x, y), 3, to_byte(level));
        }
    }
    return photo;
}

/// As a model draws it: smaller, and a pixel and a half of its own too far to the right.
Image make_mask()
{
    Image mask(side / scale, side / scale, 0x000000FF);
    for (std::uint32_t y = 0; y < mask.height(); ++y) {
        for (std::uint32_t x = 0; x < mask.width(); ++x) {
            const double share = covered((x + 0.5 - 1.5) * scale, (y + 0.5) * scale);
            std::fill_n(mask.at(x, y), 3, to_byte(share * 255));
        }
    }
    return resample(mask, side, side, Filter::triangle);
}

TEST(SubjectEdge, KeepsNothingOfTheOldGround)
{
    Image photo = make_photo([](std::uint32_t) { return 50; });
    cut_out_subject(photo, make_mask(), scale);
    double lightest = 0, wrong = 0;
    for (std::uint32_t y = 0; y < side; ++y) {
        for (std::uint32_t x = 0; x < side; ++x) {
            const std::uint8_t* pixel = photo.at(x, y);
            lightest = std::max(lightest, pixel[0] * pixel[3] / 255.0); // before black
            wrong = std::max(wrong, std::abs(pixel[3] / 255.0 - covered(x + 0.5, y + 0.5)));
        }
    }
    EXPECT_LT(lightest, 70);
    EXPECT_LT(wrong, 0.15);
}

TEST(SubjectEdge, KeepsThinPartsBesideALighterOne)
{
    Image photo(side, side, 0x969696FF), mask(side / scale, side / scale, 0x000000FF);
    const auto draw = [&](std::uint32_t x, std::uint32_t width, int level) {
        for (std::uint32_t y = 80; y < 400; ++y) {
            for (std::uint32_t i = x; i < x + width; ++i) std::fill_n(photo.at(i, y), 3, std::uint8_t(level));
            for (std::uint32_t i = x; i < x + width; i += scale)
                std::fill_n(mask.at(i / scale, y / scale), 3, 255);
        }
    };
    draw(80, 120, 245); // a white tag
    draw(260, 8, 25); // a black wire
    cut_out_subject(photo, resample(mask, side, side, Filter::triangle), scale);
    EXPECT_GT(photo.at(264, 240)[3], 200);
    EXPECT_GT(photo.at(140, 240)[3], 200);
    EXPECT_EQ(photo.at(320, 240)[3], 0);
}

TEST(SubjectEdge, LeavesTheShadowBesideALightThing)
{
    for (const int drawn : {128, 220}) { // models draw soft edges, and take some of the shadow for the thing
        Image photo(side, side, 0x969696FF), mask(side / scale, side / scale, 0x000000FF);
        for (std::uint32_t y = 0; y < side; ++y) {
            for (std::uint32_t x = 80; x < side; ++x)
                std::fill_n(photo.at(x, y), 3, x < 240 ? 240 : to_byte(150 - 80 * std::exp((240.0 - x) / 6)));
            for (std::uint32_t x = 80; x < 240; ++x) std::fill_n(mask.at(x / scale, y / scale), 3, 255);
            std::fill_n(mask.at(240 / scale, y / scale), 3, drawn);
        }
        cut_out_subject(photo, resample(mask, side, side, Filter::triangle), scale);
        EXPECT_EQ(photo.at(238, 240)[3], 255) << drawn;
        EXPECT_LT(photo.at(242, 240)[3], 20) << drawn;
    }
}

TEST(SubjectEdge, TearsNoHolesWhereTheSubjectHasTheColourOfTheGround)
{
    Image photo = make_photo([](std::uint32_t x) { return x / 24 % 2 == 0 ? 225 : 50; });
    cut_out_subject(photo, make_mask(), scale);
    int least = 255;
    for (std::uint32_t y = 0; y < side; ++y) {
        for (std::uint32_t x = 0; x < side; ++x) {
            if (std::hypot(x - side / 2.0, y - side / 2.0) < radius - 2 * scale)
                least = std::min<int>(least, photo.at(x, y)[3]);
        }
    }
    EXPECT_GT(least, 240);
}

}
