#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/families.h"
#include "providers/route.h"

/// The size that an order names, as its service wants it.
struct OrderedSize {
    std::string pixels; // "1024x1024"; "auto" where the model chooses
    std::string shape; // "16:9" or "auto"

    double ratio() const; // of the width to the height; 0 where the model chooses
};

/// Turns what a journal asks for into what the model's family takes: among its sizes of the resolution, the
/// one nearest to the wanted shape. That is the shape of the picture that is edited (`sentFrame`,
/// `nativeOutputSize`), else the journal's `aspectRatio`. Throws the refusal "图片尺寸无效".
OrderedSize choose_ordered_size(const UpstreamRoute& route, const Json& journal);

/// "auto" is a square as large as the resolution says. Throws the refusal "图片尺寸无效".
OutputSize parse_output_size(std::string_view text, std::string_view resolution);

/// How far apart two shapes are, whichever side is the longer one: 0.03 for three percent.
double shape_distance(double ratio, double other);
