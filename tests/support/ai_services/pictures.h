#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "image/image.h"

/// The files beside this one, by their names.
std::string read_own_file(const std::string& name);

struct PictureSize {
    std::uint32_t width = 0; // 0: as large as the picture is
    std::uint32_t height = 0;
};

/// Reads "2736x1536" and "2048*2048". Everything else leaves the size open.
PictureSize parse_picture_size(std::string_view text);

/// How wide "16:9" is by its height.
double read_ratio(const std::string& text);

/// A size of about `pixels` of that shape.
PictureSize choose_picture_size(double ratio, double pixels);

/// A size of about `pixels` with the proportions of a picture, as models choose it themselves; a square one
/// without a picture.
PictureSize choose_picture_size(std::string_view picture, double pixels);

/// How many pixels "1K", "1.5K", "2K" and so on stand for.
double pixels_of_resolution(std::string_view name);

/// What a data URL holds.
std::string read_data_url(std::string_view url);

/// A picture that suits the prompt, another one each time.
Image draw_picture(std::string_view prompt, PictureSize size);

/// The picture as the prompt wants it changed: on a transparent ground, filling the white frame around it,
/// without what stands where the mask is clear, or else with a red sun there. All of it is painted anew: no
/// part stays exactly as it was.
Image edit_picture(
    std::string_view prompt, std::string_view picture, const std::string* mask, PictureSize size);

/// The ground without its subject, then the subject alone.
std::vector<Image> split_layers(std::string_view picture);

/// A PNG when something is transparent, else a JPEG.
std::string encode_picture(const Image& picture);
