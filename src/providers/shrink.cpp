#include "providers/shrink.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <optional>

#include "image/decode.h"
#include "image/encode.h"
#include "image/resample.h"
#include "providers/call.h"
#include "records/canvas_assets.h"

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
    constexpr std::size_t band_pixels = 4'000'000;
    if (std::max(picture.width(), picture.height()) > longest_webp_side) return false;
    const auto band_height = std::uint32_t(std::max<std::size_t>(band_pixels / picture.width(), 1));
    std::size_t size = 0;
    for (std::uint32_t top = 0; top < picture.height() && band_height < picture.height();
         top += band_height) {
        Image band(picture.width(), std::min(band_height, picture.height() - top));
        std::memcpy(band.row(0), picture.row(top), band.bytes().size());
        size += encode_webp_lossless(band).size();
        if (size > limit + limit / 4) return false;
    }
    return true;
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

std::string encode_smaller(const Image& picture, std::size_t limit)
{
    const std::uint32_t longest = std::max(picture.width(), picture.height());
    return encode_largest(1, longest - 1, [&](std::uint32_t side) {
        const auto scaled = [&](std::uint32_t length) {
            return std::uint32_t(std::max(std::round(length * (double(side) / longest)), 1.0));
        };
        return encode_jpeg(
            resample(picture, scaled(picture.width()), scaled(picture.height()), Filter::lanczos3), 90,
            limit);
    });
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
    if (bytes.empty()) bytes = encode_jpeg(picture, 90, limit);
    if (bytes.empty()) return {encode_smaller(picture, limit), "image/jpeg"};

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
