#include "results/cutout.h"

#include <algorithm>

#include "image/decode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "records/work_files.h"
#include "retouch/subject_edge.h"

namespace {

constexpr double smallest_ratio = 0.95;
constexpr double largest_ratio = 1.05;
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
        return decode_image_limited(source, small_pixel_cap);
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

/// The source, visible where the mask is white.
Image cut_out(Image source, Image mask)
{
    const double ratio = double(source.height()) * mask.width() / (double(source.width()) * mask.height());
    if (ratio < smallest_ratio || ratio > largest_ratio) {
        throw failed("蒙版比例与原图不符，请换用支持透明背景的模型");
    }
    read_mask(mask);
    const double scale = double(source.width()) / mask.width();
    if (mask.width() != source.width() || mask.height() != source.height()) {
        mask = resample(mask, source.width(), source.height(), Filter::triangle);
    }
    cut_out_subject(source, mask, scale);
    return source;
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
        image = cut_out(decode_source(source), std::move(image));
    }
    if (is_mask || operation == "remove-bg" || get_json_str(options, "imageBackground") == "transparent") {
        check_alpha(image);
    }
}
