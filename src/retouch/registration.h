#pragma once

#include <cstdint>
#include <optional>

#include "image/image.h"

/// How a picture within a larger frame has to be scaled, about the middle of its place, and moved (in pixels
/// of the frame) to lie on its source.
struct RegistrationTransform {
    double scale_x = 1;
    double scale_y = 1;
    double offset_x = 0;
    double offset_y = 0;

    bool operator==(const RegistrationTransform&) const = default;
};

/// Finds where `frame` really shows `source`, which belongs at (left, top). Nothing when the source is too
/// small or too plain, or the frame does not show it clearly.
std::optional<RegistrationTransform> find_registration(
    const Image& frame, const Image& source, std::uint32_t left, std::uint32_t top);

/// Moves the frame's content so that it lies on a source of that size at (left, top). Edges are mirrored.
void warp_by_registration(Image& frame, const RegistrationTransform& transform, std::uint32_t source_width,
    std::uint32_t source_height, std::uint32_t left, std::uint32_t top);
