#pragma once

#include <string_view>

#include "image/formats.h"

/// Photos of phones and cameras, pictures for print and some PNG files say by a profile that their numbers
/// mean other colours than those of sRGB, which is all that the rest of the program knows.

/// What the bytes of a decoded pixel hold.
enum class Samples {
    rgba,
    grey, // the same in red, green and blue
    inks, // cyan, magenta, yellow and black; 255 is all
    inverted_inks, // 255 is none
};

/// Converts the decoded rows by an ICC profile. Returns false, and leaves them as they are, when there is
/// nothing to convert: no profile, a damaged one, one for other samples or one that says the same as sRGB.
bool convert_to_srgb(
    std::string_view icc_profile, Samples samples, const ImageHeader& header, RowTarget rows);

/// The colours of a screen, as PNG files describe them: places in the CIE diagram, and the exponent by which
/// numbers become light.
struct ScreenColours {
    struct Place {
        double x, y;
    };
    Place white{0.3127, 0.3290}, red{0.64, 0.33}, green{0.30, 0.60}, blue{0.15, 0.06};
    double gamma = 0; // 0: that of sRGB
};
void convert_to_srgb(const ScreenColours& colours, const ImageHeader& header, RowTarget rows);
