#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "library/items.h"
#include "library/place.h"
#include "store/state.h"

/// The files that items name, "assets/{sha256}.{ext}", and thumbnails of pictures and videos,
/// "thumbs/{sha256}.webp". A name stands for one content for good, so a file that is there is written again
/// only when its size shows that it is damaged.

/// 64 hexadecimal digits in lower case.
bool is_content_hash(std::string_view text);

/// The type of a media file by its name. Throws ApiError 400 for any other name, those of graphs included.
std::string_view library_asset_mime_type(std::string_view name);

/// Stores the graph of a template and returns its name. Throws ApiError 400.
std::string store_template_graph(const LibraryContext& library, const Json& graph);

/// Stores a picture, video or sound of a canvas with its thumbnail, and returns its name. A video goes
/// without one when none can be made. Throws ApiError; InternalError for local files and for a picture that
/// cannot be decoded.
std::string copy_canvas_asset_to_library(AppState& state, const Json& canvas, std::string_view asset_id,
    const LibraryContext& library, const std::function<bool()>& cancelled);

/// Stores what an edit keeps of a sound (media/audio_edit.h) and returns its name; nothing when that is all
/// of it. Throws ApiError.
std::optional<std::string> copy_sound_part_to_library(AppState& state, const Json& canvas,
    std::string_view asset_id, const Json& edit, const LibraryContext& library,
    const std::function<bool()>& cancelled);

/// A media file, unchanged since it was stored. Throws ApiError: 404, and 400 for a changed one; else
/// InternalError.
std::string read_library_asset(const SharedFolder& library, std::string_view name);

/// The graph of a template, checked anew. Throws ApiError as read_library_asset and sanitize_template_graph
/// do.
Json read_template_graph(const SharedFolder& library, const Item& item);
