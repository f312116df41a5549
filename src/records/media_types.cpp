/*
 * Looks up stored file types in one fixed table, by MIME type or by extension. Both lookups go
 * through the same linear search, and the two functions that give an extension build on the MIME
 * lookup. The table never changes, so its pointers and extensions stay valid for the whole run.
 */
#include "records/media_types.h"

#include <algorithm>

#include "base/error.h"

namespace {

// The order matters, since the first match wins: "wav" gives "audio/wav" and not "audio/x-wav",
// and "webm" gives the video type because it stands before "audio/webm".
constexpr MediaType media_types[] = {
    {"image/png", "png", true},
    {"image/jpeg", "jpg", true},
    {"image/webp", "webp", true},
    {"video/mp4", "mp4", true},
    {"video/webm", "webm", true},
    {"video/quicktime", "mov", true},
    {"audio/mpeg", "mp3", true},
    {"audio/wav", "wav", true},
    {"audio/x-wav", "wav", true},
    {"audio/mp4", "m4a", true},
    {"audio/ogg", "ogg", true},
    {"audio/webm", "webm", false},
    {"text/plain", "txt", true},
    {"text/markdown", "md", true},
    {"application/pdf", "pdf", true},
    {"model/gltf+json", "gltf", false, true},
    {"model/gltf-binary", "glb", false, true},
    {"model/obj", "obj", false, true},
    {"application/octet-stream", "bin", false, true},
};

const MediaType* find(std::string_view MediaType::* member, std::string_view value)
{
    const auto type = std::ranges::find(media_types, value, member);
    return type == std::end(media_types) ? nullptr : type;
}

}

const MediaType* find_media_type(std::string_view mime_type)
{
    return find(&MediaType::mime_type, mime_type);
}

const MediaType* find_media_type_of_extension(std::string_view extension)
{
    return find(&MediaType::extension, extension);
}

// Any other type comes back as the caller's own view, so it lives no longer than that text. The
// lookups don't call this: "audio/x-m4a" itself is not in the table and finds nothing.
std::string_view usual_mime_type(std::string_view mime_type)
{
    return mime_type == "audio/x-m4a" ? "audio/mp4" : mime_type;
}

std::optional<std::string_view> extension_for_mime(std::string_view mime_type)
{
    const MediaType* const type = find_media_type(mime_type);
    return type ? std::optional(type->extension) : std::nullopt;
}

std::string_view edit_asset_extension_for_mime(std::string_view mime_type)
{
    const MediaType* const type = find_media_type(mime_type);
    // Unknown types and known ones that are not editable fail alike: "model/obj" has an extension
    // in extension_for_mime but throws here.
    if (!type || !type->is_editable) throw InternalError("不支持的素材格式");
    return type->extension;
}
