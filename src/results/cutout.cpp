#include "results/cutout.h"

#include <algorithm>
#include <cmath>

#include "image/decode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "records/work_files.h"
#include "retouch/subject_edge.h"

namespace {

constexpr double smallest_ratio = 0.95;
constexpr double largest_ratio = 1.05;
constexpr std::uint32_t compared_side = 256;
constexpr double largest_drift = 16, largest_misfit = 10; // in levels
constexpr const char* no_mask = "模型没有返回有效的黑白蒙版，请换用支持透明背景的模型";

CutoutRejected failed(const std::string& reason)
{
    return CutoutRejected("抠图失败，" + reason);
}

std::string read_source(AppState& state, const Json& journal)
{
    const Json& inputs = get_json_array(journal, "inputAssets");
    const std::string path = inputs.empty() ? "" : get_json_str(inputs[0], "filePath");
    if (path.empty()) throw CutoutRejected("抠图缺少原图，无法合成蒙版");
    try {
        return read_asset_file(state, path);
    } catch (const InternalError&) {
        throw CutoutRejected("抠图原图无法读取，无法合成蒙版");
    }
}

Image decode_source(const std::string& source)
{
    try {
        return decode_image_limited(source);
    } catch (const InternalError& error) {
        throw failed(error.full_text());
    }
}

/// Replaces every pixel by its value in the mask, in all four channels.
void read_mask(Image& image)
{
    std::size_t coloured = 0, dark = 0, light = 0;
    const auto bytes = image.bytes();
    for (std::size_t i = 0; i < bytes.size(); i += 4) {
        const auto [least, most] = std::minmax({bytes[i], bytes[i + 1], bytes[i + 2]});
        coloured += bytes[i + 3] < 250 || most - least > 16;
        const int sum = bytes[i] + bytes[i + 1] + bytes[i + 2];
        dark += sum < 75;
        light += sum > 692;
        const int value = sum < 27 ? 0 : sum > 740 ? 255 : sum / 3;
        std::fill_n(bytes.begin() + std::ptrdiff_t(i), 4, std::uint8_t(value));
    }
    const std::size_t count = image.pixel_count();
    if (coloured > count / 50 || dark == 0 || light == 0 || dark + light < 4 * count / 5)
        throw failed(no_mask);
}

bool has_same_shape(const Image& one, const Image& other)
{
    const double ratio = double(one.height()) * other.width() / (double(one.width()) * other.height());
    return ratio >= smallest_ratio && ratio <= largest_ratio;
}

/// The source, visible where the mask, grey in all four channels, is white.
Image cut_out(Image source, Image mask)
{
    const double scale = double(source.width()) / mask.width();
    if (mask.width() != source.width() || mask.height() != source.height()) {
        mask = resample(mask, source.width(), source.height(), Filter::triangle);
    }
    cut_out_subject(source, mask, scale);
    return source;
}

/// Whether a cut-out shows its subject where the source has it. Seen from afar grain and a model's own
/// details do not count, nor colours that are a little off throughout.
bool lies_on(const Image& source, const Image& picture)
{
    const auto [width, height] = fit_within(picture.width(), picture.height(), compared_side, compared_side);
    const Image seen = resample(picture, width, height, Filter::area);
    const Image known = resample(source, width, height, Filter::area);
    double differences[3] = {}, count = 0;
    const auto for_visible = [&](const auto& compare) {
        for (std::size_t i = 0; i < seen.bytes().size(); i += 4) {
            if (seen.bytes()[i + 3] < 250) continue;
            for (std::size_t c = 0; c < 3; ++c) compare(c, seen.bytes()[i + c] - known.bytes()[i + c]);
        }
    };
    for_visible([&](std::size_t c, int difference) { differences[c] += difference, ++count; });
    double misfit = 0;
    for_visible([&](std::size_t c, int difference) {
        misfit
            += std::abs(difference - std::clamp(differences[c] * 3 / count, -largest_drift, largest_drift));
    });
    return count > 0 && misfit <= largest_misfit * count;
}

/// Models that make transparent pictures paint the subject anew, and much smaller than a photo has it. Then
/// they only tell what belongs to it.
void take_subject_from_source(AppState& state, const Json& journal, Image& image)
{
    const Json& inputs = get_json_array(journal, "inputAssets");
    if (inputs.size() != 1) return;
    try {
        const std::string bytes = read_source(state, journal);
        const PictureSlot slot({bytes});
        Image source = decode_image_limited(bytes);
        if (source.pixel_count() <= image.pixel_count() || !has_same_shape(source, image)
            || !lies_on(source, image))
            return;
        const auto pixels = image.bytes();
        for (std::size_t i = 0; i < pixels.size(); i += 4) std::fill_n(&pixels[i], 3, pixels[i + 3]);
        for (std::size_t i = 3; i < pixels.size(); i += 4) pixels[i] = 255;
        image = cut_out(std::move(source), std::move(image));
    } catch (const InternalError&) {
        return; // what the model made is good as well
    }
}

void check_alpha(const Image& image)
{
    const auto bytes = image.bytes();
    bool has_transparent = false, has_visible = false;
    for (std::size_t i = 3; i < bytes.size() && !(has_transparent && has_visible); i += 4) {
        has_transparent |= bytes[i] < 255;
        has_visible |= bytes[i] > 0;
    }
    if (!has_transparent) throw CutoutRejected("抠图结果没有透明像素，请换用支持透明背景的模型或线路");
    if (!has_visible) throw CutoutRejected("抠图结果完全透明，未保留主体，请检查选点或更换模型");
}

}

void apply_cutout(AppState& state, const Json& journal, Image& image)
{
    const Json& options = get_json_member(journal, "nativeOptions");
    const std::string& operation = get_json_str(options, "imageOperation");
    const bool is_mask = operation == "cutout-mask";
    if (is_mask) {
        const std::string source = read_source(state, journal);
        const PictureSlot slot({source});
        Image photo = decode_source(source);
        if (!has_same_shape(photo, image)) throw failed("蒙版比例与原图不符，请换用支持透明背景的模型");
        read_mask(image);
        image = cut_out(std::move(photo), std::move(image));
    }
    if (is_mask || operation == "remove-bg" || get_json_str(options, "imageBackground") == "transparent") {
        check_alpha(image);
    }
    if (operation == "remove-bg") take_subject_from_source(state, journal, image);
}
