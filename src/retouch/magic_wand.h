#pragma once

#include <cstdint>

#include "image/image.h"
#include "retouch/selection.h"

/// Adds to the mask, or removes from it, all pixels connected to (x, y) whose colour differs from its colour
/// by at most `tolerance` in each channel. Throws InternalError "魔棒参数无效" for a place outside the
/// picture, one under 16 × 16 or over the cap of all pictures, and a mask of another size.
SelectionMask magic_wand_fill(const Image& image, std::uint32_t x, std::uint32_t y, std::uint8_t tolerance,
    bool subtract, SelectionMask mask);
