#include <array>
#include <cstring>
#include <memory>
#include <vector>

#include <gtest/gtest.h>
#include <jpeglib.h>
#include <lcms2.h>
#include <spng.h>

#include "image/decode.h"
#include "image/encode.h"
#include "support/bytes.h"

namespace {

using Rgb = std::array<int, 3>;

/// The first pixel.
Rgb colour(const std::string& picture)
{
    const Image image = decode_image_limited(picture);
    const std::uint8_t* const pixel = image.at(0, 0);
    EXPECT_EQ(pixel[3], 255);
    return {pixel[0], pixel[1], pixel[2]};
}

void expect_near(const Rgb& colour, const Rgb& expected, const char* name)
{
    for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(colour[i], expected[i], 3) << name << " channel " << i;
}

std::string save(cmsHPROFILE profile)
{
    cmsUInt32Number size = 0;
    cmsSaveProfileToMem(profile, nullptr, &size);
    std::string bytes(size, '\0');
    cmsSaveProfileToMem(profile, bytes.data(), &size);
    cmsCloseProfile(profile);
    return bytes;
}

/// The colours of newer phones and Macs.
std::string display_p3()
{
    const cmsCIExyY white{0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries{{0.680, 0.320, 1}, {0.265, 0.690, 1}, {0.150, 0.060, 1}};
    const cmsFloat64Number curve[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    cmsToneCurve* const tone = cmsBuildParametricToneCurve(nullptr, 4, curve);
    cmsToneCurve* const tones[] = {tone, tone, tone};
    const std::string profile = save(cmsCreateRGBProfile(&white, &primaries, tones));
    cmsFreeToneCurve(tone);
    return profile;
}

std::string grey_profile(double gamma)
{
    cmsToneCurve* const tone = cmsBuildGamma(nullptr, gamma);
    const std::string profile = save(cmsCreateGrayProfile(cmsD50_xyY(), tone));
    cmsFreeToneCurve(tone);
    return profile;
}

/// A press whose inks cover nothing: whatever the numbers say, the paper stays white.
std::string blank_press()
{
    cmsHPROFILE const profile = cmsCreateProfilePlaceholder(nullptr);
    cmsSetDeviceClass(profile, cmsSigOutputClass);
    cmsSetColorSpace(profile, cmsSigCmykData);
    cmsSetPCS(profile, cmsSigLabData);
    cmsPipeline* const to_lab = cmsPipelineAlloc(nullptr, 4, 3);
    cmsStage* const table = cmsStageAllocCLut16bit(nullptr, 2, 4, 3, nullptr);
    const auto fill = [](const cmsUInt16Number*, cmsUInt16Number* lab, void*) -> cmsInt32Number {
        lab[0] = 0xFFFF;
        lab[1] = lab[2] = 0x8080;
        return 1;
    };
    cmsStageSampleCLut16bit(table, fill, nullptr, 0);
    cmsPipelineInsertStage(to_lab, cmsAT_END, table);
    for (const auto tag : {cmsSigAToB0Tag, cmsSigAToB1Tag}) cmsWriteTag(profile, tag, to_lab);
    cmsPipelineFree(to_lab);
    return save(profile);
}

/// 16 × 16 pixels of one colour, with as many channels as it has.
std::string jpeg(const std::vector<std::uint8_t>& colour, const std::string& profile)
{
    jpeg_compress_struct info{};
    jpeg_error_mgr errors{};
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* output = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &output, &size);
    info.image_width = info.image_height = 16;
    info.input_components = int(colour.size());
    info.in_color_space = colour.size() == 1 ? JCS_GRAYSCALE : colour.size() == 3 ? JCS_RGB : JCS_CMYK;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, 100, TRUE);
    jpeg_start_compress(&info, TRUE);
    if (!profile.empty()) {
        jpeg_write_icc_profile(
            &info, reinterpret_cast<const JOCTET*>(profile.data()), unsigned(profile.size()));
    }
    std::vector<std::uint8_t> row;
    for (int x = 0; x < 16; ++x) row.insert(row.end(), colour.begin(), colour.end());
    std::uint8_t* rows = row.data();
    while (info.next_scanline < info.image_height) jpeg_write_scanlines(&info, &rows, 1);
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    const std::string bytes(reinterpret_cast<char*>(output), size);
    std::free(output);
    return bytes;
}

/// One pixel; `describe` says what its colours mean.
template <class Describe>
std::string png(std::array<std::uint8_t, 3> colour, const Describe& describe)
{
    const std::unique_ptr<spng_ctx, decltype(&spng_ctx_free)> context(
        spng_ctx_new(SPNG_CTX_ENCODER), spng_ctx_free);
    spng_set_option(context.get(), SPNG_ENCODE_TO_BUFFER, 1);
    spng_ihdr header{1, 1, 8, SPNG_COLOR_TYPE_TRUECOLOR};
    spng_set_ihdr(context.get(), &header);
    describe(context.get());
    EXPECT_EQ(
        spng_encode_image(context.get(), colour.data(), colour.size(), SPNG_FMT_PNG, SPNG_ENCODE_FINALIZE),
        0);
    std::size_t size = 0;
    int error = 0;
    const std::unique_ptr<void, decltype(&std::free)> bytes(
        spng_get_png_buffer(context.get(), &size, &error), std::free);
    return {static_cast<char*>(bytes.get()), size};
}

TEST(Colours, ProfilesAreAppliedWhileDecoding)
{
    const std::string p3 = display_p3(), srgb = save(cmsCreate_sRGBProfile());
    const auto with_profile = [](const std::string& profile) {
        return [&](spng_ctx* context) {
            spng_iccp iccp{"p", profile.size(), const_cast<char*>(profile.data())};
            spng_set_iccp(context, &iccp);
        };
    };
    // What Display P3 calls (200, 100, 50) is a stronger orange than the same numbers of sRGB.
    const Rgb orange{200, 100, 50}, strong_orange{215, 93, 31};
    expect_near(colour(jpeg({200, 100, 50}, "")), orange, "JPEG");
    expect_near(colour(jpeg({200, 100, 50}, srgb)), orange, "JPEG, sRGB");
    expect_near(colour(jpeg({200, 100, 50}, "damaged")), orange, "JPEG, damaged profile");
    expect_near(colour(jpeg({200, 100, 50}, blank_press())), orange, "JPEG, profile for inks");
    expect_near(colour(jpeg({200, 100, 50}, p3)), strong_orange, "JPEG, P3");
    expect_near(colour(png({200, 100, 50}, with_profile(srgb))), orange, "PNG, sRGB");
    expect_near(colour(png({200, 100, 50}, with_profile(p3))), strong_orange, "PNG, P3");

    // Half of the light is 128 for an exponent of 1, 188 in sRGB.
    expect_near(colour(jpeg({128}, grey_profile(1))), {188, 188, 188}, "grey JPEG");
    expect_near(colour(jpeg({128}, "")), {128, 128, 128}, "grey JPEG without profile");

    // Files for print hold their inks inverted.
    expect_near(colour(jpeg({100, 200, 255, 255}, "")), {100, 200, 255}, "inks");
    expect_near(colour(jpeg({100, 200, 255, 255}, blank_press())), {255, 255, 255}, "inks of a press");

    const auto chunk = [](const std::string& name, const std::string& content) {
        return name + little(content.size(), 4) + content + std::string(content.size() % 2, '\0');
    };
    const std::string webp = "WEBP" + chunk("VP8X", little(0x20, 4) + little(3, 3) + little(3, 3))
        + chunk("ICCP", p3) + encode_webp_lossless(Image(4, 4, 0xC86432FF)).substr(12);
    expect_near(colour("RIFF" + little(webp.size(), 4) + webp), strong_orange, "WebP");
}

TEST(Colours, PngFilesMayDescribeTheirScreen)
{
    const auto gamma = [](double value) { return [=](spng_ctx* context) { spng_set_gama(context, value); }; };
    const auto p3 = [](spng_ctx* context) {
        spng_chrm places{0.3127, 0.3290, 0.680, 0.320, 0.265, 0.690, 0.150, 0.060};
        spng_set_chrm(context, &places);
        spng_set_gama(context, 0.45455);
    };
    const auto says_srgb = [&](spng_ctx* context) {
        spng_set_srgb(context, 0);
        spng_set_gama(context, 1);
    };
    expect_near(colour(png({128, 128, 128}, gamma(1))), {188, 188, 188}, "light itself");
    expect_near(colour(png({10, 128, 250}, gamma(0.45455))), {10, 128, 250}, "the usual exponent");
    expect_near(colour(png({10, 128, 250}, says_srgb)), {10, 128, 250}, "sRGB");
    expect_near(colour(png({200, 100, 50}, p3)), {215, 93, 31}, "P3");
}

}
