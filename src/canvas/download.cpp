#include <algorithm>

#include "base/error.h"
#include "base/number.h"
#include "canvas/handlers.h"
#include "canvas/thumbnail.h"
#include "canvas/video_poster.h"
#include "http/ranges.h"
#include "media/audio_edit.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/own_works.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/digests.h"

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
