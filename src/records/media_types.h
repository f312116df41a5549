#pragma once

#include <optional>
#include <string_view>

/// The files that canvases and works consist of. Whatever stands here is also removed with its canvas.
struct MediaType {
    std::string_view mime_type;
    std::string_view extension;
    bool is_editable = false; // edits and generations read and store it
    bool is_named_by_file = false; // browsers do not know it, so the file's name counts when it is uploaded
};

/// The type must be written exactly so. Null for types that are not stored.
const MediaType* find_media_type(std::string_view mime_type);

/// "video/webm" for "webm", which sounds may have as well.
const MediaType* find_media_type_of_extension(std::string_view extension);

/// The name under which a type is stored: "audio/mp4" for "audio/x-m4a".
std::string_view usual_mime_type(std::string_view mime_type);

/// "png" for "image/png"; nothing for types that are not stored.
std::optional<std::string_view> extension_for_mime(std::string_view mime_type);

/// Only the editable types. Throws InternalError "不支持的素材格式".
std::string_view edit_asset_extension_for_mime(std::string_view mime_type);
