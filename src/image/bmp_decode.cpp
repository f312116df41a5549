#include <algorithm>

#include "image/bytes.h"
#include "image/dib.h"

namespace {

constexpr std::size_t file_header_size = 14;

bool matches(std::string_view bytes)
{
    return bytes.starts_with("BM");
}

std::string_view bitmap_of(std::string_view bytes)
{
    return bytes.substr(std::min(file_header_size, bytes.size()));
}

ImageHeader read_header(std::string_view bytes)
{
    const Dib dib = read_dib(bitmap_of(bytes));
    return {dib.width, dib.height};
}

void decode(std::string_view bytes, const ImageHeader&, RowTarget target)
{
    const std::string_view bitmap = bitmap_of(bytes);
    const std::size_t pixels = little32(bytes, 10);
    const Dib dib = read_dib(bitmap);
    decode_dib(bitmap, dib, pixels > file_header_size ? pixels - file_header_size : dib.pixels, target);
}

}

const ImageFormat bmp_format{"image/bmp", matches, read_header, decode};
