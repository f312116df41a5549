/*
 * Makes the pictures that the services deliver, out of stored photos and the pictures sent in.
 * draw_picture picks a photo by the words of the prompt and fits it to the size; edit_picture
 * chooses one visible change by the prompt and the mask, so that a test can tell which edit was
 * ordered. The size helpers turn texts, ratios and resolutions into widths and heights, where a
 * size of zero means none was given. encode_picture then chooses the file format.
 */
#include "pictures.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "base/hash.h"
#include "base/json.h"
#include "base/text.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/resample.h"
#include "store/files.h"
#include "support/places.h"
#include "touch_up.h"

namespace {

/// The middle of the picture at exactly that size.
Image fit(const Image& picture, PictureSize size)
{
    if (size.width == 0 || size.height == 0) return picture.copy();
    // The smaller ratio gives the largest part with the wanted shape. From 1600x900 to 512x512 the
    // scale is 900 / 512, so a part of 900x900 is cut out at x = 350 and then scaled down.
    const double scale
        = std::min(double(picture.width()) / size.width, double(picture.height()) / size.height);
    // Clamped because cutting off the fraction could leave a side of zero.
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
    // Of groups with equally many words the first wins, so a prompt with no known word gets the
    // first group. The list must not be empty.
    return *std::ranges::max_element(groups, {}, count_words);
}

/// What the mask of an edit marks: it is clear there. Without a mask, a place in the sky.
GreyImage read_mask(const Image& picture, const std::string* mask)
{
    const std::uint32_t width = picture.width(), height = picture.height();
    GreyImage marked(width, height);
    if (mask) {
        // The nearest pixel is taken, so that scaling the mask makes no half-clear values at its
        // edges. Alpha is then turned round: 0 becomes 255, marked.
        const Image area = resample(decode_image_limited(*mask), width, height, Filter::nearest);
        for (std::size_t i = 0; i < marked.values.size(); ++i)
            marked.values[i] = 255 - area.bytes()[i * 4 + 3];
        return marked;
    }
    // In a picture of 900x900 this marks a square of 225 pixels, from x = 540 and y = 100.
    const std::uint32_t side = std::min(width, height) / 4;
    for (std::uint32_t y = 0; y < side; ++y)
        std::fill_n(marked.row(height / 9 + y) + std::min(width * 3 / 5, width - side), side, 255);
    return marked;
}

/// Where the source lies in a frame that is to be filled.
std::optional<Place> find_place_of_source(std::string_view prompt, const Image& frame)
{
    // Where the phrase is missing, the text is empty, sscanf reads no numbers and no place is
    // found.
    const std::string text(prompt.substr(std::min(prompt.find("原图位于 "), prompt.size())));
    Place place;
    const int read = std::sscanf(text.c_str(), "原图位于 x=%u, y=%u, width=%u, height=%u", &place.x, &place.y,
        &place.width, &place.height);
    // Added in 64 bits, so that huge numbers can't wrap round and seem to lie inside the frame.
    const bool sound = read == 4 && place.width > 0 && place.height > 0
        && std::uint64_t(place.x) + place.width <= frame.width()
        && std::uint64_t(place.y) + place.height <= frame.height();
    return sound ? std::optional(place) : std::nullopt;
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
    // The format takes any character between the numbers, so it is checked here: "1024x768" and
    // "1024*768" are read, all else gives zeros, as does a size above the cap.
    const bool sound = read == 3 && (between == 'x' || between == '*')
        && std::uint64_t(size.width) * size.height <= large_pixel_cap;
    return sound ? size : PictureSize{};
}

double read_ratio(const std::string& text)
{
    // For "16:9" the first stod stops at the colon, giving 16 / 9. Without a colon npos + 1 is 0,
    // so the number is divided by itself and the ratio is 1.
    return std::stod(text) / std::stod(text.substr(text.find(':') + 1));
}

PictureSize choose_picture_size(std::string_view picture, double pixels)
{
    if (picture.empty()) return choose_picture_size(1, pixels);
    const ImageSize size = read_image_size(picture);
    return choose_picture_size(double(size.width) / size.height, pixels);
}

PictureSize choose_picture_size(double ratio, double pixels)
{
    const auto side = [&](double length) {
        // Sides are rounded to the nearest multiple of 16, at least 16, so the area meets the
        // wanted pixels only roughly: 1365.3 becomes 1360.
        return std::max<std::uint32_t>(std::uint32_t(std::lround(length / 16)) * 16, 16);
    };
    return {side(std::sqrt(pixels * ratio)), side(std::sqrt(pixels / ratio))};
}

double pixels_of_resolution(std::string_view name)
{
    // "2K" is read as 2 and gives 2048 * 2048 pixels. A name that starts with no number is read as
    // 0 and gets 1024 * 1024.
    const double side = 1024 * std::atof(std::string(name).c_str());
    return side > 0 ? side * side : 1024 * 1024;
}

std::string read_data_url(std::string_view url)
{
    // A text without a comma is decoded from its start; value throws if it is not Base64.
    return base64_decode(url.substr(url.find(',') + 1)).value();
}

Image draw_picture(std::string_view prompt, PictureSize size)
{
    // One counter for all groups, atomic because orders may come from several threads. Equal
    // prompts in a row therefore get different photos where the group has more than one.
    static std::atomic<std::size_t> drawn = 0;
    const Json& files = choose_group(prompt)["files"];
    const std::string name = files[drawn++ % files.size()];
    return fit(decode_image_limited(read_own_file("pictures/" + name + ".jpg")), size);
}

Image edit_picture(
    std::string_view prompt, std::string_view picture, const std::string* mask, PictureSize size)
{
    Image result = decode_image_limited(picture);
    const bool removes = contains_any(
        prompt, {"只修改蒙版指定的区域", "只在蒙版内补画", "擦除", "移除", "去掉", "删除", "抹去"});
    // The first branch that fits wins, so a prompt for a clear background ignores the mask. Words
    // for removing count only together with a mask; without one, such a prompt can fall through to
    // the sun.
    if (contains_any(prompt, {"透明背景", "去除背景"}))
        cut_out(result, find_subject(result));
    else if (prompt.find("黑白蒙版") != prompt.npos)
        show_marks(result, find_subject(result));
    else if (const auto place = find_place_of_source(prompt, result))
        fill_around(result, *place);
    else if (mask && removes)
        fill_marked(result, read_mask(result, mask));
    else if (prompt.find("标记覆盖的区域") != prompt.npos)
        fill_marked(result, find_veiled(result));
    else
        draw_sun(result, read_mask(result, mask));
    // Only after the edit, because mask and place are measured on the picture as it was sent.
    result = fit(result, size);
    repaint(result);
    return result;
}

std::vector<Image> split_layers(std::string_view picture)
{
    std::vector<Image> layers;
    layers.push_back(decode_image_limited(picture));
    // Found before either layer is changed, and used for both: layer 0 becomes the background with
    // the subject filled in, layer 1 the subject alone.
    const GreyImage subject = find_subject(layers[0]);
    layers.push_back(layers[0].copy());
    cut_out(layers[1], subject);
    fill_marked(layers[0], subject);
    return layers;
}

std::string encode_picture(const Image& picture)
{
    const auto bytes = picture.bytes();
    for (std::size_t i = 3; i < bytes.size(); i += 4) {
        // JPEG has no alpha, so a single pixel that isn't opaque calls for PNG.
        if (bytes[i] < 255) return encode_png(picture);
    }
    return encode_jpeg(picture, 92);
}
