#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "image/image.h"

/// The part of a picture that a user has marked: a JSON object with the keys `selection`,
/// `selectionBase`, `baseSelection`, `maskPaths` and `featherPx`, as canvas items carry them.
/// Everything here throws InternalError with a text for the user.

/// In pixels of the picture.
struct SelectionRect {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    Json json() const;
};

/// 0 is outside, 255 fully selected.
using SelectionMask = GreyImage;

/// A rectangle that is not empty and lies inside the picture.
SelectionRect parse_selection_rect(const Json& value, std::uint32_t image_width, std::uint32_t image_height);

/// The mask for a picture of that size. `raster_mask` is the picture file that `rasterMaskAssetId` names.
SelectionMask build_selection_mask(const Json& selection, std::uint32_t width, std::uint32_t height,
    std::optional<std::string_view> raster_mask = std::nullopt);

/// White, with the mask as its alpha.
std::string encode_mask_png(const SelectionMask& mask);

/// The mask in a picture file: its alpha, or its red channel when it is opaque. Stretched to the size.
SelectionMask decode_mask_to_size(
    std::string_view bytes, std::uint64_t pixel_cap, std::uint32_t width, std::uint32_t height);

/// The selected part, grown to 16 × 16 where the picture has room. Nothing when nothing is selected.
std::optional<SelectionRect> mask_bounding_box(const SelectionMask& mask);
