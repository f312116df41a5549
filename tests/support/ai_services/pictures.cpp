#include "pictures.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>

#include "base/json.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/resample.h"
#include "store/files.h"
#include "support/places.h"

namespace {

/// The middle of the picture at exactly that size.
Image fit(const Image& picture, PictureSize size)
{
    if (size.width == 0 || size.height == 0) return picture.copy();
    const double scale
        = std::min(double(picture.width()) / size.width, double(picture.height()) / size.height);
    const auto width = std::clamp(std::uint32_t(size.width * scale), 1u, picture.width());
    const auto height = std::clamp(std::uint32_t(size.height * scale), 1u, picture.height());
    const Image part
        = crop(picture, (picture.width() - width) / 2, (picture.height() - height) / 2, width, height);
    return resample(part, size.width, size.height, Filter::lanczos3);
}

const Json& choose_group(std::string_view prompt)
{
    static const Json groups = parse_json(read_own_file("pictures.json"));
    const auto count_words = [&](const Json& group) {
        return std::ranges::count_if(
            group["words"], [&](const std::string& word) { return prompt.find(word) != prompt.npos; });
    };
    return *std::ranges::max_element(groups, {}, count_words);
}

struct Disc {
    double x, y, radius;
};

/// Within the part of the mask that may be edited; in the sky when there is none.
Disc place_sun(const Image& picture, const std::string* mask)
{
    const double width = picture.width(), height = picture.height();
    Disc sun{width * 0.72, height * 0.24, std::min(width, height) * 0.09};
    if (!mask) return sun;
    const Image area = resample(
        decode_image_limited(*mask, large_pixel_cap), picture.width(), picture.height(), Filter::nearest);
    double left = width, top = height, right = 0, bottom = 0;
    for (std::uint32_t y = 0; y < area.height(); ++y) {
        for (std::uint32_t x = 0; x < area.width(); ++x) {
            if (area.at(x, y)[3] >= 128) continue;
            left = std::min(left, double(x));
            right = std::max(right, x + 1.0);
            top = std::min(top, double(y));
            bottom = std::max(bottom, y + 1.0);
        }
    }
    if (left >= right) return sun;
    return {(left + right) / 2, (top + bottom) / 2, std::min(right - left, bottom - top) * 0.35};
}

void draw_sun(Image& picture, const Disc& sun)
{
    constexpr std::uint8_t red[] = {0xD1, 0x49, 0x32, 0xFF};
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        for (std::uint32_t x = 0; x < picture.width(); ++x) {
            const double distance = std::hypot(x + 0.5 - sun.x, y + 0.5 - sun.y);
            draw_pixel(picture.at(x, y), red, std::clamp(sun.radius - distance + 0.5, 0.0, 1.0));
        }
    }
}

/// The place in a row of `size` pixels that a mirror at both ends shows at `x`.
std::uint32_t mirror(std::int64_t x, std::int64_t size)
{
    const std::int64_t folded = ((x % (2 * size)) + 2 * size) % (2 * size);
    return std::uint32_t(std::min(folded, 2 * size - 1 - folded));
}

/// Continues the part at (left, top) over the whole frame.
void fill_frame(
    Image& frame, std::uint32_t left, std::uint32_t top, std::uint32_t width, std::uint32_t height)
{
    const Image part = crop(frame, left, top, width, height);
    for (std::uint32_t y = 0; y < frame.height(); ++y) {
        const std::uint8_t* const row = part.row(mirror(std::int64_t(y) - top, height));
        for (std::uint32_t x = 0; x < frame.width(); ++x) {
            std::copy_n(row + std::size_t(mirror(std::int64_t(x) - left, width)) * 4, 4, frame.at(x, y));
        }
    }
}

}

std::string read_own_file(const std::string& name)
{
    return read_file(support::source_dir() + "/tests/support/ai_services/" + name);
}

PictureSize parse_picture_size(std::string_view text)
{
    PictureSize size;
    char between = 0;
    const int read = std::sscanf(std::string(text).c_str(), "%u%c%u", &size.width, &between, &size.height);
    const bool sound = read == 3 && (between == 'x' || between == '*')
        && std::uint64_t(size.width) * size.height <= large_pixel_cap;
    return sound ? size : PictureSize{};
}

Image draw_picture(std::string_view prompt, PictureSize size)
{
    static std::atomic<std::size_t> drawn = 0;
    const Json& files = choose_group(prompt)["files"];
    const std::string name = files[drawn++ % files.size()];
    return fit(decode_image_limited(read_own_file("pictures/" + name + ".jpg"), large_pixel_cap), size);
}

Image edit_picture(
    std::string_view prompt, std::string_view picture, const std::string* mask, PictureSize size)
{
    Image result = decode_image_limited(picture, large_pixel_cap);
    std::uint32_t left, top, width, height;
    const std::size_t place = std::min(prompt.find("原图位于 "), prompt.size());
    const int read = std::sscanf(std::string(prompt.substr(place)).c_str(),
        "原图位于 x=%u,y=%u,width=%u,height=%u", &left, &top, &width, &height);
    if (read == 4 && left + width <= result.width() && top + height <= result.height())
        fill_frame(result, left, top, width, height);
    else
        draw_sun(result, place_sun(result, mask));
    return fit(result, size);
}
