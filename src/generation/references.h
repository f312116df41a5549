#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "generation/intake.h"
#include "providers/file_part.h"
#include "store/state.h"

/// The pictures that a generation starts from: files of its form, of the history, of the reference library,
/// or the picture of the canvas that it edits. All of these throw InternalError.

/// Fills in the references, the mask and the local edit of an order whose other parts are there. Proves that
/// each reference is a picture.
void collect_references(AppState& state, GenerationOrder& order);

/// Throws ApiError 400 when the model takes fewer pictures, or more, over that route.
void check_picture_count(const UpstreamRoute& route, std::size_t count);

/// A file of the local user's history.
FormFilePart resolve_reference_asset(AppState& state, std::string_view asset_id);

/// Stores a reference as an input of the generation: a picture of a canvas shares its bytes. Returns what the
/// journal's `inputAssets` say of it: {"kind": "input", "mimeType", "filePath", "sortOrder"}.
Json save_uploaded_input(AppState& state, const FormFilePart& reference, std::uint64_t sort_order);
