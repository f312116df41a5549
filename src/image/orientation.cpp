#include "image/orientation.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/parallel.h"
#include "image/bytes.h"

namespace {

constexpr std::uint32_t orientation_tag = 0x0112;
constexpr std::size_t entry_size = 12;

void swap_columns(Image& image)
{
    for (std::uint32_t y = 0; y < image.height(); ++y) {
        auto* row = reinterpret_cast<std::uint8_t(*)[4]>(image.row(y));
        for (std::uint32_t left = 0, right = image.width() - 1; left < right; ++left, --right) {
            std::swap(row[left], row[right]);
        }
    }
}

void swap_rows(Image& image)
{
    for (std::uint32_t top = 0, bottom = image.height() - 1; top < bottom; ++top, --bottom) {
        std::swap_ranges(image.row(top), image.row(top) + std::size_t(image.width()) * 4, image.row(bottom));
    }
}

/// Rows become columns. Works on small squares, so that both sides stay in the processor's cache.
Image transpose(const Image& image)
{
    constexpr std::uint32_t side = 16;
    Image turned(image.height(), image.width());
    run_in_parallel((turned.height() + side - 1) / side, 4, [&](std::size_t begin, std::size_t end) {
        const std::uint32_t last_y = std::min<std::uint32_t>(end * side, turned.height());
        for (std::uint32_t top = begin * side; top < last_y; top += side) {
            for (std::uint32_t left = 0; left < turned.width(); left += side) {
                const std::uint32_t right = std::min(left + side, turned.width());
                for (std::uint32_t y = top; y < std::min(top + side, last_y); ++y) {
                    for (std::uint32_t x = left; x < right; ++x) {
                        std::memcpy(turned.at(x, y), image.at(y, x), 4);
                    }
                }
            }
        }
    });
    return turned;
}

}

int read_exif_orientation(std::string_view exif)
{
    constexpr std::string_view prefix("Exif\0\0", 6);
    if (exif.starts_with(prefix)) exif.remove_prefix(prefix.size());
    if (!exif.starts_with("II") && !exif.starts_with("MM")) return 1;
    const ByteOrder order = exif[0] == 'I' ? ByteOrder::little : ByteOrder::big;

    const std::size_t directory = read_number(exif, 4, 4, order);
    const std::uint32_t count = read_number(exif, directory, 2, order);
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::size_t entry = directory + 2 + i * entry_size;
        if (read_number(exif, entry, 2, order) != orientation_tag) continue;
        const std::uint32_t orientation = read_number(exif, entry + 8, 2, order);
        return orientation >= 1 && orientation <= 8 ? int(orientation) : 1;
    }
    return 1;
}

Image make_upright(Image image, int orientation)
{
    if (is_quarter_turn(orientation)) image = transpose(image);
    // What is left to do after the transposition: 5 nothing, 6 columns, 7 both, 8 rows.
    const bool columns = orientation == 2 || orientation == 3 || orientation == 6 || orientation == 7;
    const bool rows = orientation == 3 || orientation == 4 || orientation == 7 || orientation == 8;
    if (columns) swap_columns(image);
    if (rows) swap_rows(image);
    return image;
}
