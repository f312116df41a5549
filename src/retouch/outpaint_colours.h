#pragma once

#include <cstdint>

#include "image/image.h"

/// Changes the colours of everything around the source's place, at (left, top), so that they continue those
/// of the source. How they differ is measured on the source's place, which the frame shows as well.
void match_block_colours(Image& frame, const Image& source, std::uint32_t left, std::uint32_t top);
