#pragma once

#include <string>

#include "image/image.h"

/// A slow pan over the first picture that ends in the last one, as MP4. `ratio` is its width by its height.
std::string make_film(const Image& first, const Image& last, int seconds, double ratio);
