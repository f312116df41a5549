#include "image/colours.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include <lcms2.h>

#include "base/parallel.h"

namespace {

struct Closer {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using Profile = std::unique_ptr<void, Closer>;

struct TransformCloser {
    void operator()(void* transform) const { cmsDeleteTransform(transform); }
};
using Transform = std::unique_ptr<void, TransformCloser>;

/// Pixels of four bytes, whatever they hold, so that a row can be converted in its place.
constexpr cmsUInt32Number grey_of_rgba = COLORSPACE_SH(PT_GRAY) | CHANNELS_SH(1) | EXTRA_SH(3) | BYTES_SH(1);

/// 0 when the profile is not for such samples.
cmsUInt32Number find_format(cmsHPROFILE profile, Samples samples)
{
    const bool has_inks = samples == Samples::inks || samples == Samples::inverted_inks;
    switch (cmsGetColorSpace(profile)) {
    case cmsSigRgbData:
        return has_inks ? 0 : TYPE_RGBA_8;
    case cmsSigGrayData:
        return samples == Samples::grey ? grey_of_rgba : 0;
    case cmsSigCmykData:
        return !has_inks ? 0 : samples == Samples::inks ? TYPE_CMYK_8 : TYPE_CMYK_8_REV;
    default:
        return 0;
    }
}

/// Most profiles are those of sRGB itself in one of many forms. They give these colours back, but for
/// rounding.
bool changes_colours(cmsHTRANSFORM transform, bool only_grey)
{
    constexpr int rounding = 2;
    std::vector<std::uint8_t> colours;
    for (int red = 0; red <= 255 && !only_grey; red += 51) {
        for (int green = 0; green <= 255; green += 51) {
            for (int blue = 0; blue <= 255; blue += 51) {
                colours.insert(
                    colours.end(), {std::uint8_t(red), std::uint8_t(green), std::uint8_t(blue), 255});
            }
        }
    }
    for (int grey = 0; grey <= 255; grey += 5) colours.insert(colours.end(), 4, std::uint8_t(grey));
    std::vector<std::uint8_t> converted = colours;
    cmsDoTransform(transform, colours.data(), converted.data(), cmsUInt32Number(colours.size() / 4));
    return !std::ranges::equal(
        colours, converted, [](int left, int right) { return std::abs(left - right) <= rounding; });
}

/// Profiles that change nothing for their kind of samples. Nearly all pictures have one of a few, and finding
/// out takes as long as decoding a small picture.
class PlainProfiles {
public:
    bool contains(const std::string& key)
    {
        const std::lock_guard lock(mutex_);
        return keys_.contains(key);
    }

    void add(const std::string& key)
    {
        constexpr std::size_t max_keys = 100, longest_key = 10'000;
        const std::lock_guard lock(mutex_);
        if (keys_.size() < max_keys && key.size() <= longest_key) keys_.insert(key);
    }

private:
    std::mutex mutex_;
    std::set<std::string> keys_;
};

bool convert(const Profile& profile, Samples samples, const ImageHeader& header, RowTarget rows)
{
    const cmsUInt32Number format = find_format(profile.get(), samples);
    if (format == 0) return false;
    const Profile srgb(cmsCreate_sRGBProfile());
    const Transform transform(cmsCreateTransform(profile.get(), format, srgb.get(), TYPE_RGBA_8,
        INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_BLACKPOINTCOMPENSATION));
    const bool has_inks = T_COLORSPACE(format) == PT_CMYK;
    if (!transform || (!has_inks && !changes_colours(transform.get(), format == grey_of_rgba))) return false;
    run_in_parallel(header.height, 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            std::uint8_t* const row = rows.row(y);
            cmsDoTransform(transform.get(), row, row, header.width);
            if (!has_inks) continue;
            for (std::size_t x = 0; x < header.width; ++x) row[x * 4 + 3] = 255;
        }
    });
    return true;
}

}

bool convert_to_srgb(std::string_view icc_profile, Samples samples, const ImageHeader& header, RowTarget rows)
{
    if (icc_profile.empty() || !rows.keeps_rows()) return false;
    static PlainProfiles plain;
    const std::string key = char(samples) + std::string(icc_profile);
    if (plain.contains(key)) return false;
    const Profile profile(cmsOpenProfileFromMem(icc_profile.data(), cmsUInt32Number(icc_profile.size())));
    if (profile && convert(profile, samples, header, rows)) return true;
    plain.add(key);
    return false;
}

void convert_to_srgb(const ScreenColours& colours, const ImageHeader& header, RowTarget rows)
{
    const auto is_close = [](ScreenColours::Place left, ScreenColours::Place right) {
        return std::abs(left.x - right.x) + std::abs(left.y - right.y) < 0.002;
    };
    const ScreenColours usual;
    const bool is_srgb = colours.gamma == 0 && is_close(colours.white, usual.white)
        && is_close(colours.red, usual.red) && is_close(colours.green, usual.green)
        && is_close(colours.blue, usual.blue);
    if (is_srgb || !rows.keeps_rows()) return;

    struct CurveCloser {
        void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
    };
    constexpr cmsFloat64Number srgb_curve[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    const std::unique_ptr<cmsToneCurve, CurveCloser> curve(colours.gamma > 0
            ? cmsBuildGamma(nullptr, colours.gamma)
            : cmsBuildParametricToneCurve(nullptr, 4, srgb_curve));
    const auto place = [](ScreenColours::Place place) { return cmsCIExyY{place.x, place.y, 1}; };
    const cmsCIExyY white = place(colours.white);
    const cmsCIExyYTRIPLE primaries{place(colours.red), place(colours.green), place(colours.blue)};
    cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
    // Without one for places that make no sense.
    const Profile profile(curve ? cmsCreateRGBProfile(&white, &primaries, curves) : nullptr);
    if (profile) convert(profile, Samples::rgba, header, rows);
}
