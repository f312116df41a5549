#pragma once

#include <cstdint>
#include <string_view>

#include "image/image.h"
#include "providers/file_part.h"

/// What a service takes as the file of a picture.
struct FileRules {
    std::uint64_t bytes = UINT64_MAX;
    std::string_view types = {}; // "png|jpeg|webp"; empty where any may do
    std::uint64_t least_pixels = 0; // a coarser file is better than fewer

    bool takes(std::string_view media_type) const;
};

/// Puts the picture on white, for files that know no transparency.
void flatten(Image& picture);

/// The picture as such a file, which takes the place of `reference`: as little as possible is lost on the way
/// from PNG and WebP over JPEG to a smaller picture. Throws a refusal when nothing fits.
FormFilePart encode_reference(const FormFilePart& reference, Image picture, const FileRules& rules);
