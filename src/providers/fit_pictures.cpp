#include "providers/fit_pictures.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "base/text.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/output_size.h"
#include "providers/protocols.h"
#include "providers/shrink.h"
#include "records/journals.h"

namespace {

constexpr double largest_difference = 0.03; // between the shape of a source and of what is made of it
constexpr std::uint32_t margin_colour = 0xF0F0F0FF;
constexpr std::uint32_t kept_by_mask = 0xFFFFFFFF;
constexpr std::size_t max_mask_bytes = 3'900'000;

double ratio_of(const ImageSize& size)
{
    return double(size.width) / size.height;
}

/// Where a picture lies in what is sent of it.
struct Frame {
    std::uint32_t width, height; // of the whole
    std::uint32_t left, top;
    ImageSize picture;

    bool has_margins() const { return width != picture.width || height != picture.height; }
    Json json() const
    {
        return {{"width", width}, {"height", height}, {"left", left}, {"top", top},
            {"pictureWidth", picture.width}, {"pictureHeight", picture.height}};
    }
};

/// The smallest frame of that shape around the picture, as large as the service takes it.
Frame lay_out(const ImageSize& picture, double shape, const PictureLimits& limits)
{
    const double longest_shape
        = std::min(limits.longest_shape, double(limits.longest_side) / limits.shortest_side);
    shape = std::clamp(shape, 1 / longest_shape, longest_shape);
    const bool is_wider = shape > ratio_of(picture);
    const double width = is_wider ? picture.height * shape : picture.width;
    const double height = is_wider ? picture.height : picture.width / shape;

    double scale = std::max(1.0, limits.shortest_side / std::min(width, height));
    scale = std::min({scale, limits.longest_side / std::max(width, height),
        std::sqrt(double(limits.pixels) / (width * height))});
    // Towards the inside of both limits.
    const auto side = [&](double length) {
        const double exact = length * scale;
        return std::uint32_t(std::max(1.0, scale > 1 ? std::ceil(exact - 0.001) : std::floor(exact + 0.001)));
    };
    Frame frame{side(width), side(height), 0, 0, {side(picture.width), side(picture.height)}};
    frame.left = (frame.width - frame.picture.width) / 2;
    frame.top = (frame.height - frame.picture.height) / 2;
    return frame;
}

/// The picture in its place, not mixed with the colour around it.
Image draw(Image picture, const Frame& frame, std::uint32_t colour, Filter filter)
{
    const auto [width, height] = frame.picture;
    if (picture.width() != width || picture.height() != height)
        picture = resample(picture, width, height, filter);
    if (!frame.has_margins()) return picture;
    Image whole(frame.width, frame.height, colour);
    for (std::uint32_t y = 0; y < height; ++y)
        std::memcpy(whole.at(frame.left, frame.top + y), picture.row(y), std::size_t(width) * 4);
    return whole;
}

/// Whether the answer goes back into the place of the first picture, or has to follow its shape.
bool is_edit(
    const GenerationFiles& files, const ModelFamily& family, const Json& journal, const ImageSize& source)
{
    const std::string& operation = get_json_str(get_json_member(journal, "nativeOptions"), "imageOperation");
    if (journal_media_kind(journal) != "image" || operation == "layers") return false;
    const std::string& shape = get_json_str(journal, "aspectRatio");
    if (shape == "auto" && !family.may_choose_shape(get_json_str(journal, "resolution"))) return true;
    return files.mask || get_json_member(journal, "nativeOutputSize").is_string()
        || get_json_member(journal, "localEdit").is_object() || operation == "cutout-mask"
        || shape == std::to_string(source.width) + ":" + std::to_string(source.height);
}

/// The user's own limit for one file, in bytes.
std::uint64_t read_own_limit(const UpstreamRoute& route)
{
    const Json& setting = get_json_member(route.extra, "maxReferenceImageBytes");
    if (setting.is_null()) return UINT64_MAX;
    const auto bytes = as_unsigned(setting);
    if (!bytes || *bytes >= std::uint64_t(1) << 53)
        throw upstream_rejected_error("上游图片大小限制无效，尚未提交生图任务");
    if (*bytes < 1024) throw upstream_rejected_error("上游图片大小限制过小，无法保留有效图片");
    return *bytes;
}

/// How many bytes each file may have, so that all of them have no more than `together`: small ones leave
/// their share to the others.
std::uint64_t share_bytes(const std::vector<FormFilePart>& files, std::uint64_t together)
{
    std::vector<std::uint64_t> sizes;
    for (const FormFilePart& file : files) sizes.push_back(file.bytes->size());
    std::ranges::sort(sizes);
    for (std::size_t i = 0; i < sizes.size(); ++i) {
        const std::uint64_t share = together / (sizes.size() - i);
        if (sizes[i] > share) return share;
        together -= sizes[i];
    }
    return UINT64_MAX;
}

/// What travels beside the pictures, such as films.
std::uint64_t count_other_bytes(const GenerationFiles& files)
{
    std::uint64_t bytes = 0;
    for (const FormFilePart& file : files.form_files) {
        if (!file.content_type.starts_with("image/")) bytes += file.bytes->size();
    }
    return bytes;
}

FormFilePart fit_picture(const FormFilePart& file, const Frame& frame, const FileRules& rules)
{
    const ImageSize size = read_image_size(*file.bytes);
    const bool is_as_drawn = frame.width == size.width && frame.height == size.height;
    if (is_as_drawn && file.bytes->size() <= rules.bytes && rules.takes(image_media_type(*file.bytes)))
        return file;
    const PictureSlot slot({*file.bytes});
    return encode_reference(
        file, draw(decode_image_limited(*file.bytes), frame, margin_colour, Filter::lanczos3), rules);
}

/// The mask, as large as the picture that is sent.
FormFilePart fit_mask(const FormFilePart& mask, const Frame& frame, const ImageSize& sent)
{
    const ImageSize size = read_image_size(*mask.bytes);
    if (size.width == sent.width && size.height == sent.height && !frame.has_margins()
        && mask.bytes->size() <= max_mask_bytes) {
        return mask;
    }
    const PictureSlot slot({*mask.bytes});
    Image drawn = draw(decode_image_limited(*mask.bytes), frame, kept_by_mask, Filter::nearest);
    if (drawn.width() != sent.width || drawn.height() != sent.height)
        drawn = resample(drawn, sent.width, sent.height, Filter::nearest);
    std::string png = encode_png(drawn, fast_png_level, max_mask_bytes);
    if (png.empty()) {
        // Soft edges take most of the bytes, and count for little.
        for (std::size_t i = 3; i < drawn.bytes().size(); i += 4)
            drawn.bytes()[i] = drawn.bytes()[i] < 128 ? 0 : 255;
        png = encode_png(drawn, smallest_png_level);
    }
    FormFilePart result = mask;
    result.bytes = std::make_shared<const std::string>(std::move(png));
    return result;
}

}

void fit_pictures(GenerationFiles& files, const UpstreamRoute& route, Json& journal)
{
    // The out-painting service gets its picture in a size of its own.
    if (files.references.empty() || find_provider_protocol(route.protocol).adds_margins) return;
    const ModelFamily& family = find_model_family(route);
    if (family.most_pictures == 0) return; // the order will be refused
    const ImageSize source = read_image_size(*files.references[0].bytes);
    const bool edits = is_edit(files, family, journal, source);
    double shape = ratio_of(source);
    if (edits) {
        journal["sentFrame"] = Frame{source.width, source.height, 0, 0, source}.json();
        const double made = choose_ordered_size(route, journal).ratio();
        if (made > 0 && shape_distance(made, shape) > largest_difference) shape = made;
    }

    const std::string& resolution = get_json_str(journal, "resolution");
    const OutputSize ordered = parse_output_size(choose_ordered_size(route, journal).pixels, resolution);
    FileRules rules{
        .types = family.pictures.types, .least_pixels = std::uint64_t(ordered.width) * ordered.height};
    const std::uint64_t others = std::min(count_other_bytes(files), family.pictures.bytes_together);
    rules.bytes = std::min({read_own_limit(route), family.pictures.bytes,
        share_bytes(files.references, family.pictures.bytes_together - others)});
    const bool loses_background
        = get_json_str(get_json_member(journal, "nativeOptions"), "imageBackground") == "transparent";
    if (!family.pictures.cutout_types.empty() && loses_background && files.references.size() == 1)
        rules.types = family.pictures.cutout_types;

    for (std::size_t i = 0; i < files.references.size(); ++i) {
        FormFilePart& file = files.references[i];
        const ImageSize size = read_image_size(*file.bytes);
        const Frame frame = lay_out(size, i == 0 ? shape : ratio_of(size), family.pictures);
        file = fit_picture(file, frame, rules);
        if (i > 0) continue;
        if (edits) journal["sentFrame"] = frame.json();
        if (files.mask) files.mask = fit_mask(*files.mask, frame, read_image_size(*file.bytes));
    }
}

std::string explain_sent_margins(const Json& journal)
{
    const Json& frame = get_json_member(journal, "sentFrame");
    const bool has_margins
        = !json_equal(get_json_member(frame, "width"), get_json_member(frame, "pictureWidth"))
        || !json_equal(get_json_member(frame, "height"), get_json_member(frame, "pictureHeight"));
    return has_margins ? "\n第一张图四周的灰色留边不是画面内容：请原样保留留边，不要移动、放大或裁切画面。"
                       : "";
}

void cut_out_source(const Json& journal, Image& answer)
{
    const Json& frame = get_json_member(journal, "sentFrame");
    if (!frame.is_object()) return;
    const double width = require_u32_field(frame, "width"), height = require_u32_field(frame, "height");
    // What was ordered may differ that much from the source, and the answer from what was ordered.
    if (!(shape_distance(double(answer.width()) / answer.height(), width / height) <= 2 * largest_difference))
        return;
    const double scale = std::min(answer.width() / width, answer.height() / height);
    const auto find_span = [&](std::uint32_t whole, double framed, const char* start, const char* length) {
        const double begin = (whole - framed * scale) / 2 + require_u32_field(frame, start) * scale;
        const double end = begin + require_u32_field(frame, length) * scale;
        const auto from = std::uint32_t(std::clamp(std::round(begin), 0.0, whole - 1.0));
        return std::pair(from, std::uint32_t(std::clamp(std::round(end), from + 1.0, double(whole))) - from);
    };
    const auto [x, columns] = find_span(answer.width(), width, "left", "pictureWidth");
    const auto [y, rows] = find_span(answer.height(), height, "top", "pictureHeight");
    if (columns < answer.width() || rows < answer.height()) answer = crop(answer, x, y, columns, rows);
}
