#include <cstring>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "image/decode.h"
#include "image/encode.h"
#include "providers/fit_pictures.h"
#include "providers/json_body.h"
#include "providers/output_size.h"
#include "providers/shrink.h"
#include "support/refusal.h"
#include "support/route.h"

namespace {

TEST(JsonBody, StreamsFilesOfAnyLength)
{
    for (const std::size_t size : {0, 1, 2, 48 * 1024, 48 * 1024 + 1, 200'000}) {
        std::string bytes(size, '\0');
        for (std::size_t i = 0; i < size; ++i) bytes[i] = char(i * i >> 3);
        JsonBody body;
        body.value = {{"z", {body.data_url(make_file(bytes, "image/\"x\"")), 1.5, Json::object()}},
            {"a", body.base64(make_file(bytes))}, {"e", Json::array()}};
        const std::string base64 = base64_encode(bytes);
        const Json plain{{"z", {"data:image/\"x\";base64," + base64, 1.5, Json::object()}}, {"a", base64},
            {"e", Json::array()}};

        const http::StreamedBody stream = body.stream();
        std::string sent(stream.size + 1000, '\0');
        std::size_t at = 0;
        for (std::size_t count; (count = stream.read(sent.data() + at, 777)) > 0;) at += count;
        sent.resize(at);
        EXPECT_EQ(stream.size, at);
        EXPECT_EQ(body.size(), at);
        EXPECT_EQ(sent, json_value_to_string(plain)) << size;
        EXPECT_EQ(body.text(), sent);
    }
}

TEST(OutputSize, FollowsTheRatio)
{
    const char* const cases[][5] = {
        // protocol, model, aspect ratio, resolution, size
        {"", "m", "16:9", "2K", "2736x1536"},
        {"", "m", "21:9", "1K", "1568x672"},
        {"", "m", "1:1", "4K", "4096x4096"},
        {"", "m", "3:2", "1024x768", "1024x768"},
        {"", "m", "3:2", "+1x", "1248x832"},
        {"", "m", "auto", "2K", "auto"},
        {"", "m", "16/9", "1K", "1024x1024"},
        {"", "m", "1:x", "1K", "1024x1024"},
        {"", "m", "+1.5:1e0", "1K", "1248x832"},
        {"", "m", "-1:1", "1K", "16x16"},
        {"", "m", "0:1", "1K", "16x68719476720"},
        {"openai-v1-images-generations", "gpt-image-1.5", "9:16", "2K", "1024x1536"},
        {"openai-v1-images-generations", "gpt-image-1.5", "3:2", "4K", "1536x1024"},
        {"openai-v1-responses-image", "gpt-image-2", "16:9", "4K", "3840x2160"},
        {"openai-v1-images-generations", "gpt-image-2.5-flare", "4032:3024", "1K", "1152x864"},
        {"bfl-flux2-image", "m", "1:1", "2K", "2048x2048"},
        {"dashscope-native-image", "Wan2.6-t2i", "1:1", "1K", "1328x1328"},
    };
    for (const auto& [protocol, model, ratio, resolution, size] : cases) {
        const UpstreamRoute route = make_route("", {{"protocol", protocol}, {"model", model}});
        const Json journal{{"aspectRatio", ratio}, {"resolution", resolution}};
        EXPECT_EQ(choose_ordered_size(route, journal).pixels, size) << ratio << " " << resolution;
    }
    EXPECT_EQ(parse_output_size("auto", "2K").width, 2048u);
    EXPECT_EQ(parse_output_size("+7x9", "2K").height, 9u);
    for (const char* text : {"7", "7X9", "7x9x1", "-7x9", "+-7x9", " 7x9", "7x4294967296", "++7x9", "x"}) {
        EXPECT_EQ(refusal_of([&] { parse_output_size(text, "1K"); }), "400 UPSTREAM_REJECTED 图片尺寸无效")
            << text;
    }
}

/// Noise of a given strength around a grey slope: the stronger, the longer its files.
Image make_picture(std::uint32_t width, std::uint32_t height, int noise, std::uint8_t alpha = 255)
{
    Image picture(width, height);
    std::uint32_t random = 1;
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            for (int channel = 0; channel < 3; ++channel) {
                random = random * 1664525 + 1013904223;
                picture.at(x, y)[channel] = std::uint8_t(
                    60 + x * 100 / width + (noise ? (random >> 16) % std::uint32_t(noise) : 0));
            }
            picture.at(x, y)[3] = alpha;
        }
    }
    return picture;
}

FormFilePart shrink(const FormFilePart& reference, std::uint64_t limit)
{
    return encode_reference(reference, decode_image_limited(*reference.bytes), {.bytes = limit});
}

TEST(ShrinkReference, LosesAsLittleAsPossible)
{
    const Image noisy = make_picture(300, 200, 60);
    const std::size_t png = encode_png(noisy, smallest_png_level).size();
    struct Case {
        std::size_t limit;
        std::string_view media_type;
        std::uint32_t least_width;
    };
    const Case cases[] = {
        {png, "image/png", 300},
        {encode_webp_lossless(noisy).size(), "image/webp", 300},
        {encode_jpeg(noisy, 95).size(), "image/jpeg", 300},
        {encode_jpeg(noisy, 90).size() / 4, "image/jpeg", 130},
    };
    const FormFilePart reference = make_file(encode_png(noisy, 0), "image/tiff", "夏 天.tif");
    for (const auto& [limit, media_type, least_width] : cases) {
        const FormFilePart result = shrink(reference, limit);
        EXPECT_LE(result.bytes->size(), limit);
        EXPECT_EQ(result.content_type, media_type) << limit;
        EXPECT_EQ(image_media_type(*result.bytes), media_type);
        const ImageSize size = read_image_size(*result.bytes);
        EXPECT_GE(size.width, least_width) << limit;
        EXPECT_NEAR(size.height * 1.5, size.width, 1) << limit;
    }
    EXPECT_EQ(shrink(reference, png).file_name, "夏 天.png");
    EXPECT_EQ(shrink(make_file(*reference.bytes, "image/png", "a.PNG"), png).file_name, "a.PNG");
    EXPECT_EQ(shrink(make_file(*reference.bytes, "", ""), png).file_name, "image.png");
}

TEST(ShrinkReference, PutsTransparentPicturesOnWhite)
{
    Image picture = make_picture(200, 200, 200, 0);
    for (std::uint32_t y = 0; y < 200; ++y) {
        for (std::uint32_t x = 0; x < 64; ++x) std::memcpy(picture.at(x, y), "\xFF\0\0\x80", 4);
    }
    const FormFilePart result = shrink(make_file(encode_png(picture, 0)), 6000);
    ASSERT_EQ(result.content_type, "image/jpeg");
    const Image flat = decode_image_limited(*result.bytes);
    EXPECT_EQ(flat.at(150, 50)[0], 255);
    EXPECT_NEAR(flat.at(20, 50)[0], 255, 3);
    EXPECT_NEAR(flat.at(20, 50)[1], 127, 3);
}

TEST(ShrinkReference, IsCoarserRatherThanSmallerThanOrdered)
{
    const Image noisy = make_picture(300, 200, 200);
    const std::size_t limit = encode_jpeg(noisy, 70).size();
    const auto width = [&](std::uint64_t least_pixels) {
        const FormFilePart result
            = encode_reference(make_file(""), noisy.copy(), {.bytes = limit, .least_pixels = least_pixels});
        EXPECT_LE(result.bytes->size(), limit);
        return read_image_size(*result.bytes).width;
    };
    EXPECT_LT(width(100), 250u);
    EXPECT_EQ(width(300 * 200), 300u);
}

TEST(FitPictures, RespectsTheUsersOwnLimit)
{
    const FormFilePart picture = make_file(encode_png(make_picture(100, 100, 200), 0));
    const auto fit = [&](const Json& limit) {
        GenerationFiles files{.references = {picture}};
        Json journal = Json::object();
        fit_pictures(files, make_route("", {{"maxReferenceImageBytes", limit}}), journal);
        return files.references[0].bytes->size();
    };
    EXPECT_EQ(fit(nullptr), picture.bytes->size());
    EXPECT_LE(fit(20'000), 20'000u);
    for (const Json& limit :
        {Json("5000"), Json(true), Json(5000.0), Json(-1), Json(std::uint64_t(1) << 53)}) {
        EXPECT_EQ(
            refusal_of([&] { fit(limit); }), "400 UPSTREAM_REJECTED 上游图片大小限制无效，尚未提交生图任务");
    }
    EXPECT_EQ(refusal_of([&] { fit(1023); }), "400 UPSTREAM_REJECTED 上游图片大小限制过小，无法保留有效图片");
}

}
