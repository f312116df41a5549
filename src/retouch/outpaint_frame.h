#pragma once

#include <cstdint>

#include "base/json.h"

/// The enlarged picture of an out-painting, and the place of the source in it.
struct OutpaintFrame {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t left = 0;
    std::uint32_t top = 0;
};

/// `offsets` holds `left`, `right`, `top` and `bottom`: the pixels to add on each side of a source of that
/// size. Throws InternalError with a text for the user.
OutpaintFrame validate_outpaint_offsets(std::uint32_t width, std::uint32_t height, const Json& offsets);

/// The same in the working size of the out-painting service: {"version": 1, "sourceWidth", "sourceHeight",
/// "offsets"}. Throws InternalError, likewise, for what the service would refuse.
Json build_outpaint_geometry(std::uint32_t width, std::uint32_t height, const Json& offsets);
