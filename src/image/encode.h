#pragma once

#include <string>

#include "image/image.h"

/// 8-bit RGBA PNG without metadata. Large pictures are compressed in strips, side by side.
std::string encode_png(const Image& image);

/// Lossless, with exact colours under transparent pixels, at its fastest setting.
std::string encode_webp_lossless(const Image& image);
std::string encode_webp(const Image& image, int quality);

/// Alpha is dropped. Quality 1 to 100.
std::string encode_jpeg(const Image& image, int quality);
