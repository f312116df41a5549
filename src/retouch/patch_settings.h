#pragma once

#include <cstdint>

#include "base/json.h"

/// What a local edit stores about how its patch is pasted. Everything here throws InternalError with a text
/// for the user. Values that were given come back as floating-point numbers, defaults as integers.

/// In pixels of the source. May lie partly outside.
struct EditRect {
    std::int64_t x = 0;
    std::int64_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    std::int64_t right() const { return x + width; }
    std::int64_t bottom() const { return y + height; }
    Json json() const;
};

EditRect parse_edit_rect(const Json& value);

/// {"brightness", "contrast", "saturation", "hue"}
Json normalize_color_adjustments(const Json& value);
/// {"scale", "offsetX", "offsetY"}
Json normalize_patch_alignment(const Json& value);
/// {"featherPercent", "colorAdjustments", "alignment"}. A feather must be given.
Json normalize_patch_settings(const Json& entry);
/// How far the patch takes on the colours around it, for a source of that size. `enabled_by_default`
/// decides when the value does not say.
Json normalize_color_match(
    const Json& value, std::uint32_t width, std::uint32_t height, bool enabled_by_default);
