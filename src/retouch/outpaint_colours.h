#pragma once

#include <cstdint>

#include "image/image.h"

/// Changes the colours of the frame so that around the source's place, at (left, top), they continue those of
/// the source. How they differ is measured on that place, which the frame shows as well; it is changed with
/// the rest, because the source's soft edge lets it through.
void match_block_colours(Image& frame, const Image& source, std::uint32_t left, std::uint32_t top);
