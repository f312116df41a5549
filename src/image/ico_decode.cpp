#include <algorithm>
#include <tuple>

#include "base/error.h"
#include "image/bytes.h"
#include "image/dib.h"

/// An icon file holds several pictures, each a PNG or a bitmap. The largest one is taken.

namespace {

constexpr std::size_t directory_size = 6;
constexpr std::size_t entry_size = 16;

bool matches(std::string_view bytes)
{
    return bytes.starts_with(std::string_view("\0\0\1\0", 4));
}

std::string_view find_largest(std::string_view bytes)
{
    std::string_view largest;
    std::tuple<std::uint32_t, std::uint32_t> best;
    for (std::uint32_t i = 0; i < little16(bytes, 4); ++i) {
        const std::size_t entry = directory_size + i * entry_size;
        if (entry + entry_size > bytes.size()) break;
        const auto side = [&](std::size_t offset) {
            return bytes[entry + offset] ? std::uint8_t(bytes[entry + offset]) : 256u;
        };
        const std::size_t size = little32(bytes, entry + 8);
        const std::size_t offset = little32(bytes, entry + 12);
        const std::tuple rank(side(0) * side(1), little16(bytes, entry + 6));
        if (offset >= bytes.size() || size > bytes.size() - offset || (!largest.empty() && rank <= best)) {
            continue;
        }
        best = rank;
        largest = bytes.substr(offset, size);
    }
    if (largest.empty()) throw InternalError("ICO: no picture");
    return largest;
}

/// In an icon the bitmap is as high again for the mask that follows it.
Dib read_icon_dib(std::string_view picture)
{
    Dib dib = read_dib(picture);
    dib.height /= 2;
    if (dib.bits == 32) dib.masks[3] = 0xFF000000;
    return dib;
}

ImageHeader read_header(std::string_view bytes)
{
    const std::string_view picture = find_largest(bytes);
    if (png_format.matches(picture)) return png_format.read_header(picture);
    const Dib dib = read_icon_dib(picture);
    return {dib.width, dib.height};
}

/// Bitmaps without alpha of their own are transparent where the mask has a 1.
void apply_mask(std::string_view picture, const Dib& dib, RowTarget target)
{
    const std::size_t mask = dib.pixels + dib_row_size(dib.width, dib.bits) * dib.height;
    const std::size_t row_size = dib_row_size(dib.width, 1);
    for (std::uint32_t y = 0; y < dib.height; ++y) {
        std::uint8_t* row = target.row(dib.height - 1 - y);
        for (std::size_t x = 0; x < dib.width; ++x) {
            const std::uint32_t bits
                = read_number(picture, mask + y * row_size + x / 8, 1, ByteOrder::little);
            row[x * 4 + 3] = bits >> (7 - x % 8) & 1 ? 0 : 255;
        }
    }
}

void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    const std::string_view picture = find_largest(bytes);
    if (png_format.matches(picture)) return png_format.decode(picture, header, target);
    const Dib dib = read_icon_dib(picture);
    decode_dib(picture, dib, dib.pixels, target);

    bool has_alpha = false;
    for (std::uint32_t y = 0; y < dib.height && dib.bits == 32 && !has_alpha; ++y) {
        const std::uint8_t* row = target.row(y);
        for (std::size_t x = 0; x < dib.width; ++x) has_alpha |= row[x * 4 + 3] > 0;
    }
    if (!has_alpha) apply_mask(picture, dib, target);
}

}

const ImageFormat ico_format{"image/x-icon", matches, read_header, decode};
