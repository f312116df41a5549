#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// What an out-painting model has returned, lined up with its source. One that does not fit has been paid for
/// as well: it stays as it came, and `warning` tells the user.
struct OutpaintResult {
    std::string picture;
    std::string warning; // empty when the picture fits
};

/// `offsets` and `geometry` as in align_outpaint_result.
OutpaintResult finish_outpainting(
    std::string_view source, std::string result, const Json& offsets, const Json& geometry);
