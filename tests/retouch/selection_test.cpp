#include "retouch/selection.h"

#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "image/blur.h"
#include "image/decode.h"
#include "image/encode.h"
#include "support/errors.h"

namespace {

Json rect(Json x, Json y, Json width, Json height)
{
    return {{"x", x}, {"y", y}, {"width", width}, {"height", height}};
}

Json path(std::vector<std::pair<double, double>> points, Json more = Json::object())
{
    more["points"] = Json::array();
    for (const auto& [x, y] : points) more["points"].push_back({{"x", x}, {"y", y}});
    return more;
}

/// A selection without a base rectangle.
Json only(Json paths)
{
    return {{"selection", rect(0, 0, 1, 1)}, {"selectionBase", "empty"}, {"maskPaths", std::move(paths)}};
}

/// The selected pixels, as "x,y" for each.
std::string selected(const SelectionMask& mask)
{
    std::string text;
    for (std::uint32_t y = 0; y < mask.height; ++y) {
        for (std::uint32_t x = 0; x < mask.width; ++x) {
            if (mask.row(y)[x]) text += std::to_string(x) + "," + std::to_string(y) + " ";
        }
    }
    return text;
}

TEST(Selection, Refusals)
{
    const Json many(101, path({{1, 1}}));
    const Json long_path = path(std::vector<std::pair<double, double>>(3001, {1, 1}));
    struct Case {
        Json selection;
        std::string text;
    };
    const Case cases[] = {
        {nullptr, "请先建立选区"},
        {{{"maskPaths", {path({{1, 1}})}}}, "请先建立选区"},
        {{{"selection", rect(10, 10, 0, 5)}}, "选区超出图片范围"},
        {{{"selection", rect(4294967295u, 0, 2, 5)}}, "选区超出图片范围"},
        {{{"selection", rect(0, 0, 20, 10)}}, ""},
        {{{"selection", rect(0, 0, 20, 11)}}, "选区超出图片范围"},
        {{{"selection", rect(0, 1.0, 5, -1)}}, "参数 y 无效"},
        {{{"selection", "all"}}, "参数 x 无效"},
        {{{"selection", rect(0, 0, 1, 1)}, {"baseSelection", rect(0, 0, 99, 1)}}, "选区超出图片范围"},
        {{{"selection", rect(0, 0, 99, 1)}, {"selectionBase", "empty"}}, ""},
        {only(many), "选区路径过多"},
        {only({long_path}), "选区路径无效"},
        {only({path({})}), "选区路径无效"},
        {only({nullptr}), "选区路径无效"},
        {only({path({{1, 1}, {-1, 0}})}), "选区坐标无效"},
        {only({path({{-0.0, 0}})}), ""},
        {only({{{"points", {{{"x", 1}}}}}}), "选区坐标无效"},
    };
    for (const auto& [selection, text] : cases) {
        EXPECT_EQ(error_of([&] { build_selection_mask(selection, 20, 10); }), text);
    }
}

TEST(Selection, PaintsInOrder)
{
    const Json brush = {{"size", 1}};
    EXPECT_EQ(selected(build_selection_mask(only({path({{10.5, 5.5}}, brush)}), 20, 10)), "10,5 ");
    EXPECT_EQ(selected(build_selection_mask(only({path({{10, 5}}, brush)}), 20, 10)), "");
    EXPECT_EQ(selected(build_selection_mask(only({path({{10, 5}}, {{"size", -5}})}), 20, 10)), "");

    const Json triangle = path({{1, 1}, {5, 1}, {1, 5}}, {{"shape", "polygon"}});
    EXPECT_EQ(selected(build_selection_mask(only({triangle}), 9, 9)), "1,1 2,1 3,1 1,2 2,2 1,3 ");
    const Json line = path({{1.5, 1.5}, {1.5, 2.5}}, {{"shape", "polygon"}}); // two points are a stroke
    EXPECT_EQ(selected(build_selection_mask(only({line}), 9, 9)), "1,1 1,2 ");

    const Json eraser = path({{2.5, 1.5}}, {{"mode", "subtract"}});
    EXPECT_EQ(selected(build_selection_mask(only({triangle, eraser}), 9, 9)), "1,1 3,1 1,2 2,2 1,3 ");
    EXPECT_EQ(selected(build_selection_mask(only({eraser, triangle}), 9, 9)), "1,1 2,1 3,1 1,2 2,2 1,3 ");

    const Json based = {{"selection", rect(0, 0, 9, 9)}, {"baseSelection", rect(7, 7, 2, 1)}};
    EXPECT_EQ(selected(build_selection_mask(based, 9, 9)), "7,7 8,7 ");
}

TEST(Selection, RasterMaskGivesAlphaOrBrightness)
{
    Image white(4, 2, 0xFFFFFFFF);
    *white.at(0, 0) = 0;
    Image clear = white.copy();
    clear.at(3, 1)[3] = 254; // one such pixel decides
    const Json nothing = only(Json::array());
    const SelectionMask bright = build_selection_mask(nothing, 8, 4, encode_png(white));
    const SelectionMask alpha = build_selection_mask(nothing, 8, 4, encode_png(clear));
    EXPECT_EQ(bright.row(1)[1], 0);
    EXPECT_EQ(bright.row(1)[2], 255);
    EXPECT_EQ(alpha.row(1)[1], 255);
    EXPECT_EQ(alpha.row(3)[7], 254);
    const Json over = {{"selection", rect(7, 3, 1, 1)}};
    EXPECT_EQ(build_selection_mask(over, 8, 4, encode_png(clear)).row(3)[7], 255);
    EXPECT_THROW(build_selection_mask(nothing, 8, 4, "no picture"), InternalError);
}

/// The definition, pixel by pixel.
bool is_inside(
    const std::vector<std::pair<double, double>>& points, bool polygon, double radius, double x, double y)
{
    if (polygon) {
        bool inside = false;
        auto [ax, ay] = points.back();
        for (const auto& [bx, by] : points) {
            if ((y < ay) != (y < by) && x < (y - by) * (ax - bx) / (ay - by) + bx) inside = !inside;
            ax = bx;
            ay = by;
        }
        return inside;
    }
    for (std::size_t i = 0; i < std::max<std::size_t>(points.size() - 1, 1); ++i) {
        const auto [ax, ay] = points[i];
        const auto [bx, by] = points[std::min(i + 1, points.size() - 1)];
        const double dx = bx - ax, dy = by - ay, length = dx * dx + dy * dy;
        const double t = length == 0 ? 0 : std::clamp(((x - ax) * dx + (y - ay) * dy) / length, 0.0, 1.0);
        if (std::hypot(x - ax - dx * t, y - ay - dy * t) <= radius) return true;
    }
    return false;
}

TEST(Selection, FastPaintingFollowsTheDefinitionToThePixel)
{
    std::mt19937 random(3);
    for (int round = 0; round < 300; ++round) {
        const std::uint32_t width = 1 + random() % 200, height = 1 + random() % 60;
        // Half of them on whole and half pixels, where ties are frequent.
        const auto coordinate = [&](std::uint32_t size) {
            return round % 2 ? random() % (size * 3) / 2.0 : random() % (size * 1500) / 1000.0;
        };
        std::vector<std::pair<double, double>> points(1 + random() % 9);
        for (auto& [x, y] : points) {
            x = coordinate(width);
            y = coordinate(height);
        }
        const bool polygon = random() % 2;
        const double size = round % 3 ? 1 + random() % 12 : 1 + random() % 400 / 10.0;
        const Json stroke = path(points, {{"shape", polygon ? "polygon" : "brush"}, {"size", size}});
        const SelectionMask mask = build_selection_mask(only({stroke}), width, height);
        for (std::uint32_t y = 0; y < height; ++y) {
            for (std::uint32_t x = 0; x < width; ++x) {
                const bool inside
                    = is_inside(points, polygon && points.size() >= 3, size / 2, x + 0.5, y + 0.5);
                ASSERT_EQ(mask.row(y)[x] > 0, inside) << stroke << " at " << x << "," << y;
            }
        }
    }
}

TEST(Selection, FeatherIsAGaussianBlur)
{
    // Flat areas, edges and noise, on a picture that is no multiple of anything.
    GreyImage mask(301, 97);
    for (std::uint32_t y = 20; y < 60; ++y) std::fill_n(mask.row(y) + 150, 100, std::uint8_t(255));
    std::mt19937 random(5);
    for (std::uint32_t x = 0; x < 20; ++x) mask.row(50 + x % 9)[x * 3] = std::uint8_t(random());

    const std::pair<float, int> taps[] = {{0.3f, 3}, {1.f, 5}, {3.5f, 21}, {64.f, 425}};
    for (const auto& [deviation, count] : taps) {
        std::vector<double> kernel(count);
        double sum = 0;
        for (int i = 0; i < count; ++i) {
            kernel[i] = std::exp(-0.5 * std::pow((i - count / 2) / double(deviation), 2));
            sum += kernel[i];
        }
        const auto pass = [&](const std::vector<double>& from, int dx, int dy) {
            std::vector<double> to(from.size());
            for (int y = 0; y < 97; ++y) {
                for (int x = 0; x < 301; ++x) {
                    for (int i = 0; i < count; ++i) {
                        const int sx = std::clamp(x + dx * (i - count / 2), 0, 300);
                        const int sy = std::clamp(y + dy * (i - count / 2), 0, 96);
                        to[y * 301 + x] += kernel[i] / sum * from[sy * 301 + sx];
                    }
                }
            }
            return to;
        };
        const auto exact = pass(pass({mask.values.begin(), mask.values.end()}, 1, 0), 0, 1);
        GreyImage blurred = mask;
        blur(blurred, deviation);
        for (std::size_t i = 0; i < exact.size(); ++i) {
            ASSERT_NEAR(blurred.values[i], exact[i], 0.5001)
                << deviation << " at " << i % 301 << "," << i / 301;
        }
    }

    const auto edge = [](double feather) {
        const Json half = {{"selection", rect(0, 0, 10, 20)}, {"featherPx", feather}};
        return int(build_selection_mask(half, 20, 20).row(5)[9]);
    };
    EXPECT_EQ(edge(0.29), 255);
    EXPECT_LT(edge(0.3), 255);
    EXPECT_EQ(edge(100), edge(64));
}

TEST(Selection, BoundingBoxIsAtLeast16Wide)
{
    const auto box = [](std::uint32_t size, std::uint32_t x, std::uint32_t y) {
        SelectionMask mask(size, size);
        mask.row(y)[x] = 1;
        return mask_bounding_box(mask)->json();
    };
    EXPECT_EQ(box(100, 5, 5), rect(5, 5, 16, 16));
    EXPECT_EQ(box(100, 98, 98), rect(84, 84, 16, 16));
    EXPECT_EQ(box(10, 3, 3), rect(0, 0, 10, 10));
    EXPECT_FALSE(mask_bounding_box(SelectionMask(9, 9)));
    EXPECT_EQ(mask_bounding_box(SelectionMask(40, 30, 9))->json(), rect(0, 0, 40, 30));

    SelectionMask mask(3, 1);
    mask.values[1] = 128;
    const Image image = decode_image_limited(encode_mask_png(mask));
    EXPECT_EQ(image.at(1, 0)[0], 255);
    EXPECT_EQ(image.at(0, 0)[3], 0);
    EXPECT_EQ(image.at(1, 0)[3], 128);
}

}
