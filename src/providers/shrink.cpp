#include "providers/shrink.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <filesystem>

#include "base/parallel.h"
#include "base/text.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/resample.h"
#include "providers/call.h"
#include "records/media_types.h"

namespace {

constexpr std::uint32_t longest_webp_side = 16'383;

struct Encoded {
    std::string bytes;
    std::string_view media_type;
};

/// Lossless WebP looks for repetitions only within a million pixels, so the bands of a picture are together
/// about as long as the whole. With a photograph the first ones show that the effort is in vain.
bool may_fit_as_webp(const Image& picture, std::size_t limit)
{
    if (std::max(picture.width(), picture.height()) > longest_webp_side) return false;
    const std::uint32_t band_height = 500'000 / picture.width() + 1;
    std::atomic<std::size_t> size = 0;
    run_in_parallel(picture.height() / band_height, 1, [&](std::size_t begin, std::size_t end) {
        Image band(picture.width(), band_height);
        for (std::size_t i = begin; i < end && size <= limit + limit / 4; ++i) {
            std::memcpy(band.row(0), picture.row(std::uint32_t(i) * band_height), band.bytes().size());
            size += encode_webp_lossless(band).size();
        }
    });
    return size <= limit + limit / 4;
}

std::string encode_webp_within(const Image& picture, std::size_t limit)
{
    if (!may_fit_as_webp(picture, limit)) return {};
    std::string webp = encode_webp_lossless(picture);
    return webp.size() <= limit ? webp : "";
}

/// Finds the largest number between `lowest` and `highest` for which `encode` gives something, and returns
/// that; nothing when it never does.
template <class Encode>
std::string encode_largest(std::uint32_t lowest, std::uint32_t highest, const Encode& encode)
{
    std::string best;
    while (lowest <= highest) {
        const std::uint32_t middle = lowest + (highest - lowest) / 2;
        std::string encoded = encode(middle);
        if (encoded.empty()) {
            highest = middle - 1;
        } else {
            best = std::move(encoded);
            lowest = middle + 1;
        }
    }
    return best;
}

Image scale_to(const Image& picture, std::uint32_t side)
{
    const double scale = double(side) / std::max(picture.width(), picture.height());
    const auto scaled
        = [&](std::uint32_t length) { return std::uint32_t(std::max(std::round(length * scale), 1.0)); };
    return resample(picture, scaled(picture.width()), scaled(picture.height()), Filter::lanczos3);
}

/// The largest smaller picture that fits; `size` is what the whole one takes. Files grow evenly with the
/// side, so guesses from the last two sizes need a third of the attempts that halving would.
template <class Encode>
std::string encode_smaller(const Image& picture, std::size_t size, std::size_t limit, const Encode& encode)
{
    std::string best;
    std::uint32_t side = std::max(picture.width(), picture.height());
    std::uint32_t fits = 0, too_large = side;
    double growth = 2; // the size is about side to the power of this
    for (int attempt = 1; too_large - fits > 1 && best.size() < limit - limit / 100; ++attempt) {
        const double guess = side * std::pow(double(limit) / double(size), 1 / growth);
        const std::uint32_t next = attempt > 5
            ? fits + (too_large - fits) / 2
            : std::uint32_t(std::clamp<double>(guess * 0.998, fits + 1, too_large - 1));
        std::string encoded = encode(scale_to(picture, next));
        growth = std::clamp(
            std::log(double(size) / double(encoded.size())) / std::log(double(side) / next), 1.0, 3.0);
        side = next;
        size = encoded.size();
        if (size <= limit) {
            fits = side;
            best = std::move(encoded);
        } else {
            too_large = side;
        }
    }
    return best;
}

/// For a picture that is too large at quality 90.
std::string encode_small_jpeg(const Image& picture, std::size_t size, const FileRules& rules)
{
    std::string jpeg = encode_smaller(
        picture, size, rules.bytes, [](const Image& smaller) { return encode_jpeg(smaller, 90); });
    const double wanted = std::sqrt(double(rules.least_pixels) / double(picture.pixel_count()));
    const double side = std::min(wanted, 1.0) * std::max(picture.width(), picture.height());
    if (!jpeg.empty()) {
        const ImageSize found = read_image_size(jpeg);
        if (std::max(found.width, found.height) >= std::floor(side)) return jpeg;
    }
    const Image least = scale_to(picture, std::uint32_t(std::max(std::ceil(side), 1.0)));
    std::string coarser = encode_largest(
        50, 89, [&](std::uint32_t quality) { return encode_jpeg(least, int(quality), rules.bytes); });
    return coarser.empty() ? jpeg : coarser;
}

/// More effort makes a PNG with grain in it hardly smaller, and takes many times as long: of 12 million
/// pixels 10 seconds and more. Large pictures are spared it where WebP comes next, which is smaller.
std::string encode_png_within(const Image& picture, const FileRules& rules)
{
    const std::size_t limit = rules.bytes;
    std::string png = encode_png(picture, fast_png_level, limit < SIZE_MAX / 2 ? limit + limit / 4 : limit);
    if (png.size() <= limit) return png;
    const bool is_small = picture.pixel_count() <= 4'000'000;
    if (!is_small && rules.takes("image/webp")) return {};
    return encode_png(picture, is_small ? smallest_png_level : 6, limit);
}

/// Empty when nothing fits.
Encoded encode_within(Image picture, const FileRules& rules)
{
    const std::size_t limit = rules.bytes;
    if (rules.takes("image/png")) {
        std::string png = encode_png_within(picture, rules);
        if (!png.empty()) return {std::move(png), "image/png"};
    }
    if (rules.takes("image/webp")) {
        std::string webp = encode_webp_within(picture, limit);
        if (!webp.empty()) return {std::move(webp), "image/webp"};
    }
    if (!rules.takes("image/jpeg")) {
        const auto encode = [](const Image& smaller) { return encode_png(smaller); };
        return {encode_smaller(picture, encode(picture).size(), limit, encode), "image/png"};
    }

    flatten(picture);
    std::string jpeg = encode_jpeg(picture, 100, limit);
    if (!jpeg.empty()) return {std::move(jpeg), "image/jpeg"};

    jpeg = encode_jpeg(picture, 90);
    if (jpeg.size() > limit) return {encode_small_jpeg(picture, jpeg.size(), rules), "image/jpeg"};

    std::string better = encode_largest(
        91, 99, [&](std::uint32_t quality) { return encode_jpeg(picture, int(quality), limit); });
    return {std::move(better.empty() ? jpeg : better), "image/jpeg"};
}

}

void flatten(Image& picture)
{
    for (std::size_t i = 0; i < picture.bytes().size(); i += 4) {
        std::uint8_t* const pixel = picture.bytes().data() + i;
        const int alpha = pixel[3];
        for (int channel = 0; channel < 3; ++channel) {
            pixel[channel] = std::uint8_t((pixel[channel] * alpha + (255 - alpha) * 255 + 127) / 255);
        }
        pixel[3] = 255;
    }
}

bool FileRules::takes(std::string_view media_type) const
{
    constexpr std::string_view prefix = "image/";
    if (types.empty()) return true;
    if (!media_type.starts_with(prefix)) return false;
    const std::vector<std::string_view> known = split(types, '|');
    return std::ranges::find(known, media_type.substr(prefix.size())) != known.end();
}

FormFilePart encode_reference(const FormFilePart& reference, Image picture, const FileRules& rules)
{
    Encoded encoded = encode_within(std::move(picture), rules);
    if (encoded.bytes.empty()) {
        throw upstream_rejected_error("参考图无法处理到上游大小限制以内，请减少参考图或缩小选区后重试");
    }
    FormFilePart result = reference;
    result.bytes = std::make_shared<const std::string>(std::move(encoded.bytes));
    if (result.content_type != encoded.media_type) {
        const std::string stem = std::filesystem::path(reference.file_name).stem();
        result.file_name = stem.empty() ? "image" : stem;
        result.file_name.append(".").append(edit_asset_extension_for_mime(encoded.media_type));
        result.content_type = encoded.media_type;
    }
    return result;
}
