#include "canvas/upload_form.h"

#include "base/error.h"
#include "base/json.h"
#include "base/resources.h"
#include "base/text.h"
#include "canvas/thumbnail.h"
#include "http/form_errors.h"
#include "image/decode.h"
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
    try {
        const Image image = decode_image_limited(bytes);
        return {encode_png(image), image.width(), image.height(), draw_thumbnail(image, small_copy_side)};
    } catch (const InternalError&) {
        throw bad_request_error("图片无法读取或尺寸过大");
    }
}
