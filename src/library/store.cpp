#include "library/store.h"

#include <memory>
#include <optional>

#include "base/hash.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/thumbnail.h"
#include "library/failures.h"
#include "library/template.h"
#include "media/audio_edit.h"
#include "media/poster.h"
#include "media/recording.h"
#include "records/canvas_assets.h"
#include "records/media_types.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t longest_asset = 240u << 20; // a canvas takes sounds of that size
constexpr std::uint64_t longest_graph = 8u << 20;
constexpr std::size_t hash_length = 64;
constexpr std::uint32_t thumbnail_side = 480;
constexpr int thumbnail_quality = 82;

/// Documents and 3D files are not shared.
bool is_shared(std::string_view mime_type)
{
    return mime_type.starts_with("image/") || mime_type.starts_with("video/")
        || mime_type.starts_with("audio/");
}

/// `name` has the form of an asset's name.
std::string read_unchanged(const SharedFolder& library, std::string_view name, std::uint64_t max_bytes)
{
    std::string bytes
        = need_library_file([&] { return library.below("assets").read(std::string(name), max_bytes); });
    if (sha256_hex(bytes) != name.substr(0, hash_length)) throw damaged_resource();
    return bytes;
}

/// As read_unchanged does, from the canvas.
std::string read_local_asset(const fs::path& path)
{
    const auto file = identify_file(path);
    if (file && file->size > longest_asset) throw damaged_resource();
    return read_file(path);
}

std::string make_asset_name(std::string_view bytes, std::string_view extension)
{
    return sha256_hex(bytes) + "." + std::string(extension);
}

void store_asset(const SharedFolder& library, const std::string& name, std::string_view bytes)
{
    const SharedFolder assets = library.below("assets");
    if (assets.size_of(name) != bytes.size()) assets.write(name, bytes);
}

std::string make_library_thumbnail(std::string_view picture)
{
    return encode_webp(draw_thumbnail(picture, large_pixel_cap, thumbnail_side), thumbnail_quality);
}

/// A library without ffmpeg is as good, but for the pictures of its videos.
std::optional<std::string> try_to_take_poster(
    AppState& state, const fs::path& video, const std::function<bool()>& cancelled)
{
    try {
        return extract_video_poster(state, video, MediaTools::required, cancelled);
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

}

bool is_content_hash(std::string_view text)
{
    return text.size() == hash_length && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

std::string_view library_asset_mime_type(std::string_view name)
{
    const std::size_t dot = name.find('.');
    if (dot == std::string_view::npos || !is_content_hash(name.substr(0, dot))) throw damaged_resource();
    const MediaType* const type = find_media_type_of_extension(name.substr(dot + 1));
    if (!type || !is_shared(type->mime_type)) throw damaged_resource();
    return type->mime_type;
}

std::string store_template_graph(const LibraryContext& library, const Json& graph)
{
    const std::string text = json_value_to_string(graph);
    if (text.size() > longest_graph) throw bad_request_error("模板过大，请减少选中节点");
    const std::string name = make_asset_name(text, "json");
    library.reach([=](const SharedFolder& folder) { store_asset(folder, name, text); });
    return name;
}

std::string copy_canvas_asset_to_library(AppState& state, const Json& canvas, std::string_view asset_id,
    const LibraryContext& library, const std::function<bool()>& cancelled)
{
    const Json record = load_canvas_asset(state, get_json_str(canvas, "id"), asset_id);
    if (!json_equal(get_json_member(record, "ownerId"), get_json_member(canvas, "ownerId"))) {
        throw damaged_resource();
    }
    const std::string& type = get_json_str(record, "mimeType");
    const bool is_picture = type.starts_with("image/"), is_video = type.starts_with("video/");
    if (!is_shared(type)) throw bad_request_error("请移除模板中的本地文档后再分享");
    const fs::path source = canvas_asset_path(state, record);
    std::string content = read_local_asset(source);
    if (!is_picture) hide_origin(content);
    const auto bytes = std::make_shared<const std::string>(std::move(content));
    const std::string name = make_asset_name(*bytes, extension_for_mime(type).value());
    const std::string thumbnail = name.substr(0, hash_length) + ".webp";
    const bool has_thumbnail = library.reach([=](const SharedFolder& folder) {
        store_asset(folder, name, *bytes);
        return folder.below("thumbs").size_of(thumbnail).value_or(0) > 0;
    });
    if (has_thumbnail) return name;

    std::string webp;
    if (is_picture) {
        webp = make_library_thumbnail(*bytes);
    } else if (is_video) {
        const auto poster = try_to_take_poster(state, source, cancelled);
        if (poster) webp = make_library_thumbnail(*poster);
    }
    if (webp.empty()) return name;
    library.reach([=](const SharedFolder& folder) { folder.below("thumbs").write(thumbnail, webp); });
    return name;
}

std::optional<std::string> copy_sound_part_to_library(AppState& state, const Json& canvas,
    std::string_view asset_id, const Json& edit, const LibraryContext& library,
    const std::function<bool()>& cancelled)
{
    auto part = with_shown_errors(
        [&] { return cut_sound(state, canvas, asset_id, edit, longest_asset, cancelled); });
    if (!part) return std::nullopt;
    const auto bytes = std::make_shared<const std::string>(std::move(part->bytes));
    const std::string name = make_asset_name(*bytes, extension_for_mime(part->mime_type).value());
    library.reach([=](const SharedFolder& folder) { store_asset(folder, name, *bytes); });
    return name;
}

std::string read_library_asset(const SharedFolder& library, std::string_view name)
{
    library_asset_mime_type(name);
    return read_unchanged(library, name, longest_asset);
}

Json read_template_graph(const SharedFolder& library, const Item& item)
{
    const std::string_view name = item.file ? std::string_view(*item.file) : std::string_view();
    if (!is_content_hash(name.substr(0, hash_length)) || name.substr(hash_length) != ".json") {
        throw damaged_resource();
    }
    const std::string text = read_unchanged(library, name, longest_graph);
    Json graph;
    try {
        graph = parse_json(text);
    } catch (const InternalError&) {
        throw damaged_resource();
    }
    return sanitize_template_graph(graph);
}
