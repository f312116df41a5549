#include "providers/shrink.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <filesystem>

#include "base/parallel.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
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

/// Puts the picture on white.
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
std::string encode_smaller(const Image& picture, std::size_t size, std::size_t limit)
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
        std::string jpeg = encode_jpeg(scale_to(picture, next), 90);
        growth = std::clamp(
            std::log(double(size) / double(jpeg.size())) / std::log(double(side) / next), 1.0, 3.0);
        side = next;
        size = jpeg.size();
        if (size <= limit) {
            fits = side;
            best = std::move(jpeg);
        } else {
            too_large = side;
        }
    }
    return best;
}

/// Empty when nothing fits.
Encoded encode_within(Image picture, std::size_t limit)
{
    const int png_level = picture.pixel_count() <= 16'000'000 ? smallest_png_level : 6;
    std::string bytes = encode_png(picture, png_level, limit);
    if (!bytes.empty()) return {std::move(bytes), "image/png"};
    bytes = encode_webp_within(picture, limit);
    if (!bytes.empty()) return {std::move(bytes), "image/webp"};

    flatten(picture);
    bytes = encode_jpeg(picture, 100, limit);
    if (!bytes.empty()) return {std::move(bytes), "image/jpeg"};

    bytes = encode_jpeg(picture, 90);
    if (bytes.size() > limit) return {encode_smaller(picture, bytes.size(), limit), "image/jpeg"};

    std::string better = encode_largest(
        91, 99, [&](std::uint32_t quality) { return encode_jpeg(picture, int(quality), limit); });
    return {std::move(better.empty() ? bytes : better), "image/jpeg"};
}

std::uint64_t read_limit(const Json& limit)
{
    const auto bytes = as_unsigned(limit);
    if (!bytes || *bytes >= std::uint64_t(1) << 53) {
        throw upstream_rejected_error("上游图片大小限制无效，尚未提交生图任务");
    }
    return *bytes;
}

}

FormFilePart shrink_reference_image(const FormFilePart& reference, const Json& limit_setting)
{
    if (limit_setting.is_null()) return reference;
    const std::uint64_t limit = read_limit(limit_setting);
    if (reference.bytes->size() <= limit) return reference;
    if (limit < 1024) throw upstream_rejected_error("上游图片大小限制过小，无法保留有效图片");

    Encoded encoded;
    try {
        const PictureSlot slot({*reference.bytes});
        encoded = encode_within(decode_image_limited(*reference.bytes, large_pixel_cap), limit);
    } catch (const InternalError&) {
        // Left empty: one message covers every reason.
    }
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
