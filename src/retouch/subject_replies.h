#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "retouch/selection.h"

/// What the detection and segmentation services answer, in the pixels of the picture that they were asked
/// about. They received it stretched to another size.

/// The objects of a detection answer, 32 at most: {"id", "label" (mostly Chinese), "caption", "box"}. Boxes
/// and labels that make no sense are left out. Throws ApiError 502 when there is no list.
Json parse_detected_subjects(const Json& answer, std::uint32_t sent_width, std::uint32_t sent_height,
    std::uint32_t width, std::uint32_t height);

/// The address of the mask in a segmentation answer.
std::optional<std::string> find_mask_url(const Json& answer);

struct Click {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
};

/// The mask picture of a segmentation answer as a mask of the given size with only 0 and 255. With a click,
/// the clicked pixel is part of the object, which may be the dark side of the picture. Throws InternalError
/// with a text for the user when no outline can be made out.
SelectionMask interpret_sam_mask(
    std::string_view bytes, std::uint32_t width, std::uint32_t height, std::optional<Click> click);
