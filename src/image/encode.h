#pragma once

#include <cstdint>
#include <string>

#include "image/image.h"

/// An encoder that gets `max_bytes` stops as soon as its output is longer, and returns an empty text.

/// Levels of compression for PNG. Stored pictures take the fast one: more effort makes them a little
/// smaller and takes many times as long.
inline constexpr int fast_png_level = 1;
/// For orders: as small as the files of browsers.
inline constexpr int sent_png_level = 2;
inline constexpr int smallest_png_level = 9;

/// 8-bit RGBA PNG without metadata. Large pictures are compressed in strips, side by side.
std::string encode_png(const Image& image, int level = fast_png_level, std::size_t max_bytes = SIZE_MAX);
/// One grey channel of 8 bits.
std::string encode_grey_png(const GreyImage& image);

/// Lossless, with exact colours under transparent pixels, at its fastest setting.
std::string encode_webp_lossless(const Image& image);
std::string encode_webp(const Image& image, int quality);

/// Alpha is dropped, colours keep their full resolution. Quality 1 to 100.
std::string encode_jpeg(const Image& image, int quality, std::size_t max_bytes = SIZE_MAX);
