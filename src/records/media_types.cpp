#include "records/media_types.h"

#include <algorithm>

#include "base/error.h"

namespace {

struct MediaType {
    std::string_view name;
    std::string_view extension;
    bool editable = true;
};

constexpr MediaType media_types[] = {
    {"image/png", "png"},
    {"image/jpeg", "jpg"},
    {"image/webp", "webp"},
    {"video/mp4", "mp4"},
    {"video/webm", "webm"},
    {"video/quicktime", "mov"},
    {"audio/mpeg", "mp3"},
    {"audio/wav", "wav"},
    {"audio/x-wav", "wav"},
    {"audio/mp4", "m4a"},
    {"audio/ogg", "ogg"},
    {"audio/webm", "webm", false},
    {"text/plain", "txt"},
    {"text/markdown", "md"},
    {"application/pdf", "pdf"},
    {"model/gltf+json", "gltf", false},
    {"model/gltf-binary", "glb", false},
    {"model/obj", "obj", false},
    {"application/octet-stream", "bin", false},
};

const MediaType* find(std::string_view name)
{
    const auto* const found = std::ranges::find(media_types, name, &MediaType::name);
    return found == std::end(media_types) ? nullptr : found;
}

}

std::optional<std::string> extension_for_mime(std::string_view media_type)
{
    const MediaType* const found = find(media_type);
    return found ? std::optional<std::string>(found->extension) : std::nullopt;
}

std::string edit_asset_extension_for_mime(std::string_view media_type)
{
    const MediaType* const found = find(media_type);
    if (!found || !found->editable) throw InternalError("不支持的素材格式");
    return std::string(found->extension);
}
