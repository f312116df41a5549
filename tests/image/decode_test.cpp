#include "image/decode.h"

#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include <gif_lib.h>
#include <gtest/gtest.h>
#include <spng.h>
#include <tiffio.h>
#include <zlib.h>

#include "image/encode.h"
#include "image/png_strips.h"
#include "support/bytes.h"
#include "support/errors.h"

namespace {

using Rgba = std::array<int, 4>;

Rgba pixel(const Image& image, std::uint32_t x, std::uint32_t y)
{
    const std::uint8_t* p = image.at(x, y);
    return {p[0], p[1], p[2], p[3]};
}

/// Two rows: red, green, blue; black, white, half-transparent red.
Image small_picture()
{
    const std::uint8_t pixels[] = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, //
        0, 0, 0, 255, 255, 255, 255, 255, 255, 0, 0, 128};
    Image image(3, 2);
    std::memcpy(image.row(0), pixels, sizeof pixels);
    return image;
}

/// Smooth colours, large enough for several strips and threads.
Image large_picture(std::uint32_t width, std::uint32_t height)
{
    Image image(width, height);
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            const std::uint8_t colour[4] = {std::uint8_t(x / 3), std::uint8_t(y / 5),
                std::uint8_t((x * y) >> 9), std::uint8_t(255 - (x & 7))};
            std::memcpy(image.at(x, y), colour, 4);
        }
    }
    return image;
}

bool same_pixels(const Image& left, const Image& right)
{
    return left.width() == right.width() && left.height() == right.height()
        && std::memcmp(left.bytes().data(), right.bytes().data(), left.bytes().size()) == 0;
}

/// A picture that is red at its top left and blue elsewhere, with an EXIF orientation.
std::string turned_jpeg(int orientation)
{
    Image image(48, 32, 0x0000FFFF);
    for (std::uint32_t y = 0; y < 16; ++y) {
        for (std::uint32_t x = 0; x < 16; ++x) std::memcpy(image.at(x, y), "\xFF\0\0\xFF", 4);
    }
    const std::string tag = little(0x0112, 2) + little(3, 2) + little(1, 4) + little(orientation, 4);
    const std::string exif
        = std::string("Exif\0\0II*\0", 10) + little(8, 4) + little(1, 2) + tag + little(0, 4);
    const std::string marker = std::string("\xFF\xE1\0", 3) + char(exif.size() + 2) + exif;
    return encode_jpeg(image, 95).insert(2, marker);
}

/// As other programs read it, without this program's shortcut for its own files.
Image decode_plain_png(const std::string& png)
{
    const std::unique_ptr<spng_ctx, decltype(&spng_ctx_free)> context(spng_ctx_new(0), spng_ctx_free);
    spng_set_png_buffer(context.get(), png.data(), png.size());
    spng_ihdr header{};
    spng_get_ihdr(context.get(), &header);
    Image image(header.width, header.height);
    EXPECT_EQ(spng_decode_image(context.get(), image.row(0), image.bytes().size(), SPNG_FMT_RGBA8, 0), 0);
    return image;
}

TEST(Decode, PngKeepsPixelsAcrossStrips)
{
    for (const Image& image : {small_picture(), large_picture(1500, 1201), large_picture(1, 5000)}) {
        for (const int level : {fast_png_level, smallest_png_level}) {
            const std::string png = encode_png(image, level);
            EXPECT_EQ(image_media_type(png), "image/png");
            EXPECT_TRUE(same_pixels(decode_image_limited(png), image));
            EXPECT_TRUE(same_pixels(decode_plain_png(png), image));
        }
    }
    const std::string large = encode_png(large_picture(1500, 1201));
    Image read(1500, 1201);
    EXPECT_TRUE(decode_png_strips(large, {1500, 1201}, {read.row(0), 1500 * 4})); // the quick way

    GreyImage mask(3000, 1000, 200);
    mask.values[4] = 7;
    const Image grey = decode_image_limited(encode_grey_png(mask));
    EXPECT_EQ(pixel(grey, 4, 0), (Rgba{7, 7, 7, 255}));
    EXPECT_EQ(pixel(grey, 2999, 999), (Rgba{200, 200, 200, 255}));
}

TEST(Decode, PngOf16BitsIsRounded)
{
    for (const bool interlaced : {false, true}) {
        std::vector<std::uint16_t> samples(9 * 9, 0xFFFF);
        samples[0] = 0x00FF;
        samples[1] = 0x8000;
        const std::unique_ptr<spng_ctx, decltype(&spng_ctx_free)> context(
            spng_ctx_new(SPNG_CTX_ENCODER), spng_ctx_free);
        spng_ihdr header{9, 9, 16, SPNG_COLOR_TYPE_GRAYSCALE, 0, 0, std::uint8_t(interlaced)};
        spng_set_option(context.get(), SPNG_ENCODE_TO_BUFFER, 1);
        spng_set_ihdr(context.get(), &header);
        ASSERT_EQ(spng_encode_image(
                      context.get(), samples.data(), samples.size() * 2, SPNG_FMT_PNG, SPNG_ENCODE_FINALIZE),
            0);
        std::size_t size;
        int error;
        const std::unique_ptr<void, decltype(&std::free)> png(
            spng_get_png_buffer(context.get(), &size, &error), std::free);
        const Image image = decode_image_limited({static_cast<char*>(png.get()), size});
        EXPECT_EQ(pixel(image, 0, 0), (Rgba{1, 1, 1, 255}));
        EXPECT_EQ(pixel(image, 1, 0), (Rgba{128, 128, 128, 255}));
        EXPECT_EQ(pixel(image, 8, 8), (Rgba{255, 255, 255, 255}));
    }
}

TEST(Decode, SizeIsRefusedFromTheHeaderAlone)
{
    const auto png_header = [](std::uint32_t width, std::uint32_t height) {
        // The checksums of a real file, so only the size can be at fault.
        std::string png = encode_png(Image(1, 1, 0));
        for (int i = 0; i < 4; ++i) {
            png[16 + i] = char(width >> (24 - 8 * i));
            png[20 + i] = char(height >> (24 - 8 * i));
        }
        const std::uint32_t sum = crc32(0, reinterpret_cast<const Bytef*>(&png[12]), 17);
        for (int i = 0; i < 4; ++i) png[29 + i] = char(sum >> (24 - 8 * i));
        return png;
    };
    EXPECT_EQ(read_image_size(png_header(10000, 8000)).width, 10000u);
    const std::string gif = "GIF89a" + little(60000, 2) + little(60000, 2) + std::string(3, 0);
    const std::string bmp = "BM" + std::string(12, 0) + little(40, 4) + little(60000, 4) + little(60000, 4)
        + little(1, 2) + little(24, 2) + std::string(24, 0);
    std::string webp = "RIFF" + little(90000, 4) + "WEBPVP8X" + little(10, 4) + little(0, 4);
    webp += little(9999, 3) + little(9999, 3);
    for (const std::string& bytes : {png_header(10000, 8001), png_header(0, 5), png_header(5, 0),
             png_header(100000, 100000), gif, bmp, webp}) {
        EXPECT_EQ(error_of([&] { decode_image_limited(bytes); }), "图片像素过大或尺寸无效");
    }
}

TEST(Decode, CutOffPicturesFail)
{
    const Image image = large_picture(400, 300);
    for (const std::string& whole :
        {encode_png(image), encode_jpeg(image, 90), encode_webp_lossless(image), encode_webp(image, 80)}) {
        EXPECT_EQ(check_image_decodes(whole).height, 300u);
        for (const std::size_t size : {whole.size() / 2, whole.size() * 9 / 10, std::size_t(20)}) {
            const std::string_view part = std::string_view(whole).substr(0, size);
            const std::string text = error_of([&] { decode_image_limited(part); });
            EXPECT_NE(text, "") << image_media_type(whole) << size;
            EXPECT_NE(text, "图片像素过大或尺寸无效");
            EXPECT_THROW(check_image_decodes(part), InternalError);
        }
    }
    EXPECT_THROW(decode_image_limited("no picture"), InternalError);
    EXPECT_THROW(decode_image_limited(""), InternalError);
}

TEST(Decode, TurnsPhotosUpright)
{
    // Where the red corner must appear: right, bottom.
    const std::array<bool, 2> corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}, {1, 0}, {1, 1}, {0, 1}};
    for (int orientation = 1; orientation <= 8; ++orientation) {
        const std::string jpeg = turned_jpeg(orientation);
        const Image image = decode_image_limited(jpeg);
        EXPECT_EQ(image.width(), orientation < 5 ? 48u : 32u) << orientation;
        EXPECT_EQ(read_image_size(jpeg).width, image.width());
        for (const bool right : {false, true}) {
            for (const bool bottom : {false, true}) {
                const auto [red, green, blue, alpha]
                    = pixel(image, right ? image.width() - 4 : 3, bottom ? image.height() - 4 : 3);
                const bool is_red = red > 200 && blue < 50;
                EXPECT_EQ(is_red, corners[orientation - 1] == (std::array<bool, 2>{right, bottom}))
                    << orientation;
            }
        }
    }
}

/// Writes a TIFF with libtiff, through a file, since its memory interface needs as many lines again.
std::string make_tiff(std::uint32_t width, std::uint32_t height, int samples, int bits, int format,
    int photometric, const std::vector<std::uint8_t>& bytes, const std::function<void(TIFF*)>& more = {})
{
    const std::string path = testing::TempDir() + "picture_" + std::to_string(getpid()) + ".tif";
    TIFF* file = TIFFOpen(path.c_str(), "w");
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, samples);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, bits);
    TIFFSetField(file, TIFFTAG_SAMPLEFORMAT, format);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, photometric);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
    if (more) more(file);
    std::uint16_t planes = 0;
    TIFFGetField(file, TIFFTAG_PLANARCONFIG, &planes);
    const std::size_t line = TIFFScanlineSize(file);
    auto* data = const_cast<std::uint8_t*>(bytes.data());
    if (TIFFIsTiled(file)) {
        TIFFWriteTile(file, data, 0, 0, 0, 0);
    } else {
        for (int plane = 0; plane < (planes == PLANARCONFIG_SEPARATE ? samples : 1); ++plane) {
            for (std::uint32_t y = 0; y < height; ++y, data += line) TIFFWriteScanline(file, data, y, plane);
        }
    }
    TIFFClose(file);
    std::string content;
    FILE* read = std::fopen(path.c_str(), "rb");
    for (int c; (c = std::fgetc(read)) != EOF;) content += char(c);
    std::fclose(read);
    std::remove(path.c_str());
    return content;
}

TEST(Decode, TiffSamplesOfEveryKind)
{
    const auto floats = [](std::vector<float> values) {
        std::vector<std::uint8_t> bytes(values.size() * 4);
        std::memcpy(bytes.data(), values.data(), bytes.size());
        return bytes;
    };
    const auto alpha = [](std::uint16_t kind) {
        return [kind](TIFF* file) { TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &kind); };
    };
    const auto separate = [](TIFF* file) { TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_SEPARATE); };
    const auto full_colour = [](TIFF* file) { TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, 1, 1); };
    const auto tiled = [](TIFF* file) {
        TIFFSetField(file, TIFFTAG_TILEWIDTH, 16);
        TIFFSetField(file, TIFFTAG_TILELENGTH, 16);
    };
    const auto palette = [](TIFF* file) {
        std::uint16_t red[16]{}, green[16]{}, blue[16]{};
        green[5] = 65535;
        TIFFSetField(file, TIFFTAG_COLORMAP, red, green, blue);
    };
    std::vector<std::uint8_t> tile(16 * 16 * 3, 9);
    tile[3] = 50;

    struct Case {
        const char* name;
        std::string tiff;
        Rgba first, second;
    };
    const int whole = SAMPLEFORMAT_UINT, real = SAMPLEFORMAT_IEEEFP;
    const Case cases[] = {
        {"plain alpha",
            make_tiff(2, 1, 4, 8, whole, PHOTOMETRIC_RGB, {200, 100, 0, 128, 1, 2, 3, 0},
                alpha(EXTRASAMPLE_UNASSALPHA)),
            {200, 100, 0, 128}, {1, 2, 3, 0}},
        {"alpha multiplied in",
            make_tiff(2, 1, 4, 8, whole, PHOTOMETRIC_RGB, {100, 50, 0, 128, 7, 7, 7, 255},
                alpha(EXTRASAMPLE_ASSOCALPHA)),
            {199, 100, 0, 128}, {7, 7, 7, 255}},
        {"float", make_tiff(2, 1, 3, 32, real, PHOTOMETRIC_RGB, floats({0, 0.5, 1, 2, -1, 0.2f})),
            {0, 128, 255, 255}, {255, 0, 51, 255}},
        {"32 bits", make_tiff(2, 1, 1, 32, whole, PHOTOMETRIC_MINISBLACK, {0, 0, 0, 128, 255, 255, 255, 255}),
            {128, 128, 128, 255}, {255, 255, 255, 255}},
        {"16 bits", make_tiff(2, 1, 1, 16, whole, PHOTOMETRIC_MINISBLACK, {0xFF, 0, 0, 0x80}), {1, 1, 1, 255},
            {128, 128, 128, 255}},
        {"one bit, white is 0", make_tiff(2, 1, 1, 1, whole, PHOTOMETRIC_MINISWHITE, {0x40}),
            {255, 255, 255, 255}, {0, 0, 0, 255}},
        {"palette", make_tiff(2, 2, 1, 4, whole, PHOTOMETRIC_PALETTE, {0x50, 0x50}, palette),
            {0, 255, 0, 255}, {0, 0, 0, 255}},
        {"inks", make_tiff(2, 1, 4, 8, whole, PHOTOMETRIC_SEPARATED, {255, 0, 0, 0, 0, 0, 0, 255}),
            {0, 255, 255, 255}, {0, 0, 0, 255}},
        {"luminance and colour",
            make_tiff(2, 1, 3, 8, whole, PHOTOMETRIC_YCBCR, {255, 128, 128, 0, 128, 128}, full_colour),
            {255, 255, 255, 255}, {0, 0, 0, 255}},
        {"planes", make_tiff(2, 1, 3, 8, whole, PHOTOMETRIC_RGB, {1, 2, 3, 4, 5, 6}, separate),
            {1, 3, 5, 255}, {2, 4, 6, 255}},
        {"tiles", make_tiff(10, 10, 3, 8, whole, PHOTOMETRIC_RGB, tile, tiled), {9, 9, 9, 255},
            {50, 9, 9, 255}},
    };
    for (const auto& [name, tiff, first, second] : cases) {
        const Image image = decode_image_limited(tiff);
        EXPECT_EQ(pixel(image, 0, 0), first) << name;
        EXPECT_EQ(pixel(image, 1, 0), second) << name;
        EXPECT_NO_THROW(check_image_decodes(tiff)) << name;
        EXPECT_THROW(decode_image_limited(std::string_view(tiff).substr(0, 30)), InternalError);
    }
    const Image turned = decode_image_limited(make_tiff(2, 1, 1, 8, whole, PHOTOMETRIC_MINISBLACK, {10, 20},
        [](TIFF* file) { TIFFSetField(file, TIFFTAG_ORIENTATION, 8); }));
    ASSERT_EQ(turned.height(), 2u);
    EXPECT_EQ(pixel(turned, 0, 0)[0], 20);
}

TEST(Decode, GifShowsItsFirstFrameOnTheWholePicture)
{
    std::string gif;
    int error;
    GifFileType* file = EGifOpen(
        &gif,
        [](GifFileType* f, const GifByteType* data, int size) {
            static_cast<std::string*>(f->UserData)->append(reinterpret_cast<const char*>(data), size);
            return size;
        },
        &error);
    const GifColorType colours[4] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {9, 9, 9}};
    ColorMapObject* map = GifMakeMapObject(4, colours);
    EGifSetGifVersion(file, true);
    EGifPutScreenDesc(file, 20, 20, 8, 0, map);
    const GraphicsControlBlock control{DISPOSAL_UNSPECIFIED, false, 0, 3};
    GifByteType block[4];
    EGifGCBToExtension(&control, block);
    EGifPutExtension(file, GRAPHICS_EXT_FUNC_CODE, 4, block);
    EGifPutImageDesc(file, 4, 2, 10, 10, true, nullptr);
    std::vector<GifPixelType> line(10);
    for (const auto& [first, step] : {std::pair{0, 8}, {4, 8}, {2, 4}, {1, 2}}) {
        for (int y = first; y < 10; y += step) {
            std::fill(line.begin(), line.end(), GifPixelType(y == 0 ? 0 : y == 1 ? 3 : 1));
            EGifPutLine(file, line.data(), 10);
        }
    }
    EGifPutImageDesc(file, 0, 0, 20, 20, false, nullptr);
    for (int y = 0; y < 20; ++y) EGifPutLine(file, std::vector<GifPixelType>(20, 2).data(), 20);
    EGifCloseFile(file, &error);
    GifFreeMapObject(map);

    const Image image = decode_image_limited(gif);
    ASSERT_EQ(image.width(), 20u);
    EXPECT_EQ(pixel(image, 0, 0)[3], 0);
    EXPECT_EQ(pixel(image, 4, 2), (Rgba{255, 0, 0, 255}));
    EXPECT_EQ(pixel(image, 4, 3)[3], 0);
    EXPECT_EQ(pixel(image, 13, 11), (Rgba{0, 255, 0, 255}));
    EXPECT_EQ(pixel(image, 14, 11)[3], 0);
    EXPECT_THROW(decode_image_limited(std::string_view(gif).substr(0, 46)), InternalError);
}

TEST(Decode, WebpKeepsHiddenColoursAndShowsTheFirstFrame)
{
    Image image = small_picture();
    std::memcpy(image.at(0, 0), "\x0A\x14\x1E\0", 4);
    const std::string still = encode_webp_lossless(image);
    EXPECT_TRUE(same_pixels(decode_image_limited(still), image));

    // An animation of 8 × 6 pixels whose first frame lies at (2, 4).
    const auto chunk = [](std::string name, std::string content) {
        return name + little(content.size(), 4) + content + std::string(content.size() % 2, '\0');
    };
    const std::string frame
        = little(1, 3) + little(2, 3) + little(2, 3) + little(1, 3) + little(100, 3) + '\0';
    const std::string body = "WEBP" + chunk("VP8X", little(0x12, 4) + little(7, 3) + little(5, 3))
        + chunk("ANIM", std::string(6, '\0')) + chunk("ANMF", frame + still.substr(12))
        + chunk("ANMF", frame + still.substr(12));
    const std::string animation = "RIFF" + little(body.size(), 4) + body;
    const Image first = decode_image_limited(animation);
    ASSERT_EQ(first.width(), 8u);
    EXPECT_EQ(pixel(first, 0, 0), (Rgba{0, 0, 0, 0}));
    EXPECT_EQ(pixel(first, 3, 4), (Rgba{0, 255, 0, 255}));
    EXPECT_EQ(pixel(first, 4, 5), (Rgba{255, 0, 0, 128}));
    EXPECT_EQ(pixel(first, 5, 5), (Rgba{0, 0, 0, 0}));
}

std::string bitmap(int width, int height, int bits, int compression, const std::string& rest)
{
    return little(40, 4) + little(width, 4) + little(height, 4) + little(1, 2) + little(bits, 2)
        + little(compression, 4) + little(0, 4) + little(0, 8) + little(bits <= 8 ? 2 : 0, 4) + little(0, 4)
        + (bits <= 8 ? little(0x0000FF, 4) + little(0x00FF00, 4) : "") + rest;
}

TEST(Decode, Bitmaps)
{
    const Rgba blue{0, 0, 255, 255}, green{0, 255, 0, 255}, red{255, 0, 0, 255};
    struct Case {
        const char* name;
        std::string bitmap;
        Rgba top_left, bottom_right;
    };
    const std::string two_rows = std::string("\0\1\0\0", 4) + std::string("\1\0\0\0", 4);
    const Case cases[] = {
        {"8 bits from the bottom", bitmap(2, 2, 8, 0, two_rows), green, green},
        {"from the top", bitmap(2, -2, 8, 0, std::string("\0\0\0\0\1\1\0\0", 8)), blue, green},
        {"1 bit", bitmap(2, 1, 1, 0, std::string("\x40\0\0\0", 4)), blue, green},
        {"24 bits", bitmap(2, 1, 24, 0, std::string("\0\0\xFF\xFF\0\0\0\0", 8)), red, blue},
        {"16 bits", bitmap(2, 1, 16, 0, little(0x7C00, 2) + little(0x001F, 2)), red, blue},
        {"masks",
            bitmap(2, 1, 32, 3,
                little(0xFF, 4) + little(0xFF00, 4) + little(0xFF0000, 4) + little(0xFF, 4)
                    + little(0xFF0000, 4)),
            red, blue},
        {"runs", bitmap(2, 2, 8, 1, std::string("\2\1\0\0\1\0\0\1", 8)), blue, green},
        {"runs of halves", bitmap(2, 1, 4, 2, std::string("\2\x01\0\1", 4)), blue, green},
    };
    for (const auto& [name, content, top_left, bottom_right] : cases) {
        const std::size_t pixels = 54 + (content[14] <= 8 ? 8 : content[16] == 3 ? 12 : 0);
        const std::string bmp = "BM" + little(0, 8) + little(pixels, 4) + content;
        const Image image = decode_image_limited(bmp);
        EXPECT_EQ(pixel(image, 0, 0), top_left) << name;
        EXPECT_EQ(pixel(image, image.width() - 1, image.height() - 1), bottom_right) << name;
        EXPECT_THROW(decode_image_limited(bmp.substr(0, bmp.size() - 3)), InternalError) << name;
    }
}

TEST(Decode, IconsGiveTheirLargestPicture)
{
    const auto icon = [](const std::vector<std::pair<int, std::string>>& pictures) {
        std::string directory = little(0x10000, 4) + little(pictures.size(), 2), content;
        for (const auto& [side, picture] : pictures) {
            directory += little(side, 1) + little(side, 1) + little(0, 2) + little(1, 2) + little(32, 2)
                + little(picture.size(), 4) + little(6 + 16 * pictures.size() + content.size(), 4);
            content += picture;
        }
        return directory + content;
    };
    const std::string one_pixel = little(0xFF0000, 4), mask = little(0, 4);
    const std::string small = bitmap(1, 2, 32, 0, one_pixel + mask);
    EXPECT_EQ(pixel(decode_image_limited(icon({{1, small}})), 0, 0), (Rgba{255, 0, 0, 255}));
    const std::string hidden = bitmap(1, 2, 32, 0, one_pixel + little(0x80, 4));
    EXPECT_EQ(pixel(decode_image_limited(icon({{1, hidden}})), 0, 0), (Rgba{255, 0, 0, 0}));
    const std::string large = encode_png(Image(256, 256, 0x11223344));
    const Image image = decode_image_limited(icon({{1, small}, {0, large}, {1, small}}));
    ASSERT_EQ(image.width(), 256u);
    EXPECT_EQ(pixel(image, 5, 5), (Rgba{0x11, 0x22, 0x33, 0x44}));
}

}
