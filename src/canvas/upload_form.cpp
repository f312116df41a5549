#include "canvas/upload_form.h"

#include <algorithm>
#include <utility>

#include "base/error.h"
#include "base/json.h"
#include "base/number.h"
#include "base/resources.h"
#include "base/text.h"
#include "canvas/thumbnail.h"
#include "http/form_errors.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/thumbnail.h"

namespace {

constexpr std::uint64_t mib = 1024 * 1024;
constexpr std::uint64_t text_limit = 250'000;

/// The page refuses the same files, so that nobody waits while a film is sent in vain. Finished edits come as
/// PNG, and with a camera's grain the largest picture has up to 4 bytes for each of its pixels. Two hours of
/// speech have 220 MB as WAV.
std::uint64_t file_limit(std::string_view content_type)
{
    static const Json limits = parse_json(resource_text("canvas/upload_limits.json"));
    const std::string medium(content_type.substr(0, content_type.find('/')));
    return limits.value(medium, limits["other"].get<std::uint64_t>()) * mib;
}

template <class Map>
const typename Map::mapped_type* find(const Map& parts, const std::string& name)
{
    const auto found = parts.find(name);
    return found == parts.end() ? nullptr : &found->second;
}

Image read_picture(std::string_view bytes)
{
    try {
        return decode_image_limited(bytes);
    } catch (const InternalError&) {
        throw bad_request_error("图片无法读取或尺寸过大");
    }
}

PngPicture write_picture(const Image& image)
{
    return {encode_png(image), image.width(), image.height(), draw_thumbnail(image, small_copy_side)};
}

std::pair<std::uint32_t, std::uint32_t> read_two_numbers(std::string_view text)
{
    const std::size_t comma = text.find(',');
    const auto first = parse_u32_text(text.substr(0, comma));
    const auto second = comma == text.npos ? std::nullopt : parse_u32_text(text.substr(comma + 1));
    if (!first || !second) throw bad_request_error("图片位置无效");
    return {*first, *second};
}

void put_part(Image& picture, std::string_view bytes, std::string_view place)
{
    const Image part = read_picture(bytes);
    const auto [left, top] = read_two_numbers(place);
    if (std::uint64_t(left) + part.width() > picture.width()
        || std::uint64_t(top) + part.height() > picture.height())
        throw bad_request_error("图片位置无效");
    for (std::uint32_t y = 0; y < part.height(); ++y)
        std::copy_n(part.row(y), std::size_t(part.width()) * 4, picture.at(left, top + y));
}

}

const std::string* UploadForm::text(const std::string& name) const
{
    return find(texts, name);
}

const UploadedFile* UploadForm::file(const std::string& name) const
{
    return find(files, name);
}

UploadForm read_upload_form(http::Form& form)
{
    UploadForm result;
    while (
        http::FormPart* const part = http::with_form_message("上传格式无效", [&] { return form.next(); })) {
        const std::string type = part->content_type.value_or("");
        const std::uint64_t most = file_limit(type);
        auto content = http::with_form_message(
            "上传失败", [&] { return part->read(part->file_name ? most : text_limit); });
        if (!content) throw bad_request_error("素材不能超过 " + std::to_string(most / mib) + " MB");
        if (part->file_name) {
            result.files[part->name] = {*part->file_name, type, std::move(*content)};
        } else {
            if (make_valid_utf8(*content) != *content) throw bad_request_error("表单文本无效");
            result.texts[part->name] = std::move(*content);
        }
    }
    return result;
}

PngPicture convert_image_to_png(std::string_view bytes)
{
    const PictureSlot slot({bytes});
    return write_picture(read_picture(bytes));
}

PngPicture replace_part(std::string_view whole, std::string_view part, std::string_view place)
{
    const PictureSlot slot({whole, part});
    Image picture = read_picture(whole);
    put_part(picture, part, place);
    whiten_hidden(picture); // nothing stays of a cut-out's old ground, as in all that the page has drawn
    return write_picture(picture);
}

PngPicture complete_mask(std::string_view size, std::string_view part, std::string_view place)
{
    const auto [width, height] = read_two_numbers(size);
    const std::uint64_t pixels = std::uint64_t(width) * height;
    if (pixels > large_pixel_cap) throw bad_request_error("图片无法读取或尺寸过大");
    const PictureSlot slot({part}, pixels);
    Image mask(width, height, 0x000000FF);
    put_part(mask, part, place);
    return write_picture(mask);
}
