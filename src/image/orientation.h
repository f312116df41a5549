#pragma once

#include <string_view>

#include "image/image.h"

/// The orientation tag of an EXIF block, with or without its "Exif" prefix; 1 when there is none.
int read_exif_orientation(std::string_view exif);

/// True when width and height change places.
constexpr bool is_quarter_turn(int orientation)
{
    return orientation >= 5;
}

/// The picture as it is meant to be seen.
Image make_upright(Image image, int orientation);
