#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The extension, without its dot, of a stored file of this media type. The type is compared as a whole and
/// exactly, so a parameter or a capital letter makes it unknown.
std::optional<std::string> extension_for_mime(std::string_view media_type);

/// The same for the types that edits and generations work with. Throws InternalError "不支持的素材格式".
std::string edit_asset_extension_for_mime(std::string_view media_type);
