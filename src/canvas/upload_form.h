#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "http/forms.h"
#include "image/image.h"

struct UploadedFile {
    std::string file_name; // as sent
    std::string content_type; // type and subtype in lower case; empty when none is declared
    std::string bytes;
};

/// A whole form. Of two parts with one name the later one counts.
struct UploadForm {
    std::map<std::string, std::string> texts;
    std::map<std::string, UploadedFile> files;

    /// Null when there is no such part.
    const std::string* text(const std::string& name) const;
    const UploadedFile* file(const std::string& name) const;
};

/// Throws ApiError 400, for a part over its limit among others.
UploadForm read_upload_form(http::Form& form);

struct PngPicture {
    std::string png;
    std::uint32_t width;
    std::uint32_t height;
    Image small_copy; // for keep_small_copy
};

/// Any picture as an upright PNG. Throws ApiError 400 "图片无法读取或尺寸过大".
PngPicture convert_image_to_png(std::string_view bytes);

/// A picture whose part that begins at "left,top" is exchanged. Throws ApiError 400 as well.
PngPicture replace_part(std::string_view whole, std::string_view part, std::string_view place);

/// A mask of "width,height" that is black around this part.
PngPicture complete_mask(std::string_view size, std::string_view part, std::string_view place);
