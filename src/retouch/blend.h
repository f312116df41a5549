#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "image/image.h"
#include "retouch/selection.h"

/// The result inside the selection, the source outside it: blended into `result`, which has the same size.
void blend_through_mask(const Image& source, Image& result, const SelectionMask& mask);

/// The same for picture files and a selection as in build_selection_mask. Throws InternalError with a text
/// for the user.
Image blend_result_through_selection(std::string_view source, std::string_view result, const Json& selection,
    std::optional<std::string_view> raster_mask);
