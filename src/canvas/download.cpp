#include <algorithm>

#include "base/error.h"
#include "base/number.h"
#include "base/text.h"
#include "canvas/handlers.h"
#include "canvas/thumbnail.h"
#include "canvas/video_poster.h"
#include "http/ranges.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "image/resample.h"
#include "media/audio_edit.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/own_works.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

struct StoredFile {
    std::filesystem::path path;
    std::string mime_type;
    std::string name;
};

std::string quote(const std::string& tag)
{
    return '"' + tag + '"';
}

http::FileSlice whole_file(const std::filesystem::path& path)
{
    std::error_code failure;
    const std::uint64_t size = std::filesystem::file_size(path, failure);
    if (failure) throw InternalError(failure);
    return {path, 0, size};
}

std::uint32_t thumbnail_size(const http::Request& request)
{
    const auto asked = parse_u64(request.query("w").value_or(""));
    return std::uint32_t(std::clamp<std::uint64_t>(asked.value_or(512), 32, 2048));
}

/// The part of a picture that an order shows: "left,top,width,height" in pixels, and the width and height of
/// the photo. A mask that is stored in another size is scaled to it first.
std::string cut_part(const StoredFile& file, std::string_view asked)
{
    std::vector<std::uint32_t> numbers;
    for (const std::string_view number : split(asked, ','))
        numbers.push_back(parse_u32_text(number).value_or(0));
    numbers.resize(6);
    const std::uint32_t left = numbers[0], top = numbers[1], width = numbers[2], height = numbers[3];
    const ImageSize photo{numbers[4], numbers[5]};
    const auto fits = [](std::uint64_t start, std::uint32_t length, std::uint32_t side) {
        return length > 0 && start + length <= side;
    };
    if (!fits(left, width, photo.width) || !fits(top, height, photo.height)
        || std::uint64_t(photo.width) * photo.height > large_pixel_cap)
        throw ApiError(400, "裁切范围无效");

    const std::string bytes = read_file(file.path);
    const PictureSlot slot({bytes});
    const ImageSize stored = read_image_size(bytes);
    const bool is_scaled = stored.width != photo.width || stored.height != photo.height;
    Image part = is_scaled
        ? crop(resample(decode_image_limited(bytes), photo.width, photo.height, Filter::area), left, top,
              width, height)
        : decode_image_part(bytes, left, top, width, height);
    whiten_hidden(part); // some services drop transparency
    return encode_png(part, sent_png_level);
}

http::Content read_content(AppState& state, const StoredFile& file, const http::Request& request)
{
    const bool is_video = file.mime_type.starts_with("video/");
    if (request.query("thumb") == "1" && (is_video || file.mime_type.starts_with("image/"))) {
        const std::uint32_t size = thumbnail_size(request);
        const auto tools = request.query("cover") == "1" ? MediaTools::if_installed : MediaTools::required;
        const Thumbnail thumbnail = is_video
            ? make_video_thumbnail(state, file.path, size, tools, [&] { return request.client_gone(); })
            : make_image_thumbnail(state, file.path, size);
        return {thumbnail.webp, "image/webp", quote(thumbnail.digest)};
    }
    const std::string digest = state.shared<DigestTable>().digest(file.path);
    if (const auto part = request.query("part")) {
        return {std::make_shared<const std::string>(cut_part(file, *part)), "image/png",
            quote(digest + "-" + *part)};
    }
    if (is_video) prepare_video_poster(state, file.path);
    http::Content content{whole_file(file.path), file.mime_type, quote(digest)};
    if (file.mime_type.starts_with("text/") || file.mime_type == "application/pdf")
        content.attachment_name = file.name;
    return content;
}

}

http::Response get_canvas_asset(AppState& state, const http::Request& request)
{
    const std::string user = ensure_local_user(state);
    const StoredDocument canvas = load_owned_canvas(state, request.path("id"), user);
    const Json record = load_canvas_asset(state, request.path("id"), request.path("asset_id"));
    if (get_json_str(record, "ownerId") != user) throw make_not_found_error("素材不存在");

    if (const auto node = request.query("audioNodeId")) {
        const AudioEditRequest edit{.node_id = *node,
            .asset_id = request.path("asset_id"),
            .revision = request.query("audioRevision")};
        const RenderedAudio audio = with_shown_errors(
            [&] { return render_audio_edit(state, *canvas, edit, [&] { return request.client_gone(); }); });
        return http::serve_file_range(
            request.headers(), {whole_file(audio.wav), "audio/wav", quote(audio.key)});
    }
    const StoredFile file{
        canvas_asset_path(state, record), get_json_str(record, "mimeType"), get_json_str(record, "fileName")};
    return http::serve_file_range(request.headers(), read_content(state, file, request));
}

http::Response get_work_file(AppState& state, const http::Request& request)
{
    const std::string user = ensure_local_user(state);
    const Json record = find_own_work_file(*load_works(state), user, request.path("id"));
    const auto path = resolve_data_file_path(state, get_json_str(record, "filePath"));
    const StoredFile file{path, get_json_str(record, "mimeType"), path.filename()};
    return http::serve_file_range(request.headers(), read_content(state, file, request));
}
