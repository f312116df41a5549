#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "image/image.h"

/// The files beside this one, by their names.
std::string read_own_file(const std::string& name);

struct PictureSize {
    std::uint32_t width = 0; // 0: as large as the picture is
    std::uint32_t height = 0;
};

/// Reads "2736x1536" and "2048*2048". Everything else leaves the size open.
PictureSize parse_picture_size(std::string_view text);

/// A picture that suits the prompt, another one each time.
Image draw_picture(std::string_view prompt, PictureSize size);

/// The picture as its own edit: a red sun stands where the mask is clear, or in the sky without a mask. A
/// picture that an out-painting has put into a white frame fills the frame.
Image edit_picture(
    std::string_view prompt, std::string_view picture, const std::string* mask, PictureSize size);
