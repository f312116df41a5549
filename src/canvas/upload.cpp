#include <optional>

#include "base/charsets.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "canvas/handlers.h"
#include "canvas/thumbnail.h"
#include "canvas/upload_form.h"
#include "media/recording.h"
#include "records/canvas_assets.h"
#include "records/canvas_text.h"
#include "records/canvases.h"
#include "records/media_types.h"
#include "records/own_works.h"
#include "store/app_data.h"

namespace {

std::string_view upload_type(const UploadedFile& file)
{
    const std::string extension = ascii_lower(file.file_name.substr(file.file_name.rfind('.') + 1));
    const bool is_undeclared_text = file.content_type.empty() && (extension == "txt" || extension == "md");
    if (is_undeclared_text || extension == "mtl") return "text/plain";
    const MediaType* const type = find_media_type_of_extension(extension);
    return type && type->is_named_by_file ? type->mime_type : usual_mime_type(file.content_type);
}

/// Adds the text of a file as far as a canvas keeps it.
void add_text(Json& answer, std::string_view bytes)
{
    // No character has more than four bytes, so what is cut off here does not count.
    const std::string text = text_of_file(bytes.substr(0, 4 * longest_canvas_text + 4));
    const std::string_view kept = first_code_points(text, longest_canvas_text);
    answer["text"] = kept;
    if (kept.size() < text.size()) answer["isTextCut"] = true;
}

/// Of a large photo only the part that an edit has changed is sent, and of a mask what it selects.
PngPicture make_picture(AppState& state, const Json& canvas, const UploadForm& form, std::string_view sent)
{
    const std::string* const place = form.text("place");
    const std::string *const whole = form.text("partOf"), *const mask_size = form.text("maskSize");
    if (whole && place) return replace_part(read_edit_asset(state, canvas, *whole).bytes, sent, *place);
    if (mask_size && place) return complete_mask(*mask_size, sent, *place);
    return convert_image_to_png(sent);
}

/// With an `id` whoever sends the same picture again gets the same asset.
http::Response add_picture(
    AppState& state, const Json& canvas, const PngPicture& picture, const std::string& id = {})
{
    const Json asset = add_canvas_asset(state, canvas, picture.png, "image/png", id);
    keep_small_copy(state, canvas_asset_path(state, asset), picture.small_copy);
    return http::json(201, {{"asset", asset}, {"width", picture.width}, {"height", picture.height}});
}

http::Response add_file(
    AppState& state, const Json& canvas, const UploadedFile& file, std::string_view mime_type)
{
    mime_type = type_of_recording(file.bytes, mime_type);
    if (!extension_for_mime(mime_type)) throw bad_request_error("支持图像、音视频、PDF 和文本文件");
    const bool plays = mime_type.starts_with("video/") || mime_type.starts_with("audio/");
    const auto whole = plays ? repack_recording(state, file.bytes) : std::nullopt;
    Json answer{{"asset", add_canvas_asset(state, canvas, whole ? *whole : file.bytes, mime_type)},
        {"fileName", file.file_name}};
    if (mime_type.starts_with("text/")) add_text(answer, file.bytes);
    return http::json(201, answer);
}

}

http::Response upload_canvas_asset(AppState& state, const http::Request& request)
{
    const auto parts = request.form();
    const std::string user = ensure_local_user(state);
    const UploadForm form = read_upload_form(*parts);
    const StoredDocument canvas = load_owned_canvas(state, request.path("id"), user);

    if (const UploadedFile* const file = form.file("file")) {
        const std::string_view type = upload_type(*file);
        const std::string* const id = form.text("assetId");
        if (id && !is_uuid_text(*id)) throw bad_request_error("素材编号无效");
        if (!type.starts_with("image/")) return add_file(state, *canvas, *file, type);
        return add_picture(state, *canvas, make_picture(state, *canvas, form, file->bytes), id ? *id : "");
    }
    const std::string* const existing = form.text("existingAssetId");
    if (!existing) throw bad_request_error("请选择图片");
    const std::string bytes = load_own_work_file(state, *load_works(state), user, *existing);
    return add_picture(state, *canvas, convert_image_to_png(bytes));
}
