#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "image/image.h"

/// A local edit sends a crop of its source (the `context`) to a model and pastes the answer (the patch) back
/// over the `selection`. `record` describes that crop, `settings` how the patch is pasted; a record without
/// settings of its own serves as both. All of these throw InternalError with a text for the user, and
/// ResultShapeError when the patch has another shape than the crop.

/// Everything that can be checked before there is a patch, for a source of that size. To be asked before a
/// patch is ordered.
void check_local_edit(const Json& record, const Json& settings, std::uint32_t width, std::uint32_t height);

/// Blends the patch into `source`, which stays unchanged when this throws.
void composite_local_edit_patch(Image& source, const Image& patch, const Json& record, const Json& settings);

/// The same for picture files. Returns a PNG.
std::string composite_local_edit_patch(
    std::string_view source, std::string_view patch, const Json& record, const Json& settings);
