#include "image/png_strips.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <vector>

#include <zlib.h>

#include "base/parallel.h"
#include "image/bytes.h"

namespace {

constexpr std::size_t signature_size = 8;
constexpr std::size_t details = 24; // of the pixels, behind width and height

std::uint32_t big32(std::string_view bytes, std::size_t offset)
{
    return read_number(bytes, offset, 4, ByteOrder::big);
}

/// The contents of all IDAT chunks; none when anything looks unusual.
std::vector<std::string_view> find_data_chunks(std::string_view png)
{
    std::vector<std::string_view> chunks;
    for (std::size_t at = signature_size; at + 12 <= png.size();) {
        const std::size_t size = big32(png, at);
        const std::string_view type = png.substr(at + 4, 4);
        if (size > png.size() - at - 12) return {};
        if (type == "IEND") return chunks;
        if (type == "IDAT") chunks.push_back(png.substr(at + 8, size));
        at += size + 12;
    }
    return {};
}

/// True when the data fills `output` exactly.
bool inflate_strip(std::string_view data, bool is_last, std::vector<std::uint8_t>& output)
{
    z_stream stream{};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return false;
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = uInt(data.size());
    stream.next_out = output.data();
    stream.avail_out = uInt(output.size());
    const int result = inflate(&stream, Z_SYNC_FLUSH);
    inflateEnd(&stream);
    return result == (is_last ? Z_STREAM_END : Z_OK) && stream.avail_in == 0 && stream.avail_out == 0;
}

using Pixel = std::uint8_t __attribute__((vector_size(4)));
using WidePixel = std::int16_t __attribute__((vector_size(8)));

Pixel load(const std::uint8_t* bytes)
{
    Pixel pixel;
    std::memcpy(&pixel, bytes, sizeof pixel);
    return pixel;
}

WidePixel widen(Pixel pixel)
{
    return __builtin_convertvector(pixel, WidePixel);
}

WidePixel distance(WidePixel difference)
{
    return difference < 0 ? -difference : difference;
}

Pixel nearest_neighbour(Pixel left, Pixel up, Pixel corner)
{
    const WidePixel a = widen(left), b = widen(up), c = widen(corner);
    const WidePixel to_left = distance(b - c), to_up = distance(a - c), to_corner = distance(a + b - c - c);
    const WidePixel other = to_up <= to_corner ? b : c;
    return __builtin_convertvector((to_left <= to_up) & (to_left <= to_corner) ? a : other, Pixel);
}

template <class Predict>
void add_differences(const std::uint8_t* from, const std::uint8_t* above, std::uint8_t* row,
    std::size_t width, Predict predict)
{
    Pixel left{}, corner{};
    for (std::size_t i = 0; i < width * 4; i += 4) {
        const Pixel up = load(above + i);
        left = load(from + i) + predict(left, up, corner);
        corner = up;
        std::memcpy(row + i, &left, sizeof left);
    }
}

/// `from` begins with the number of the filter. False when there is no such filter.
bool restore_row(const std::uint8_t* from, const std::uint8_t* above, std::uint8_t* row, std::size_t width)
{
    const int filter = *from++;
    switch (filter) {
    case 0:
        std::memcpy(row, from, width * 4);
        return true;
    case 1:
        add_differences(from, from, row, width, [](Pixel left, Pixel, Pixel) { return left; });
        return true;
    case 2:
        add_differences(from, above, row, width, [](Pixel, Pixel up, Pixel) { return up; });
        return true;
    case 3:
        add_differences(from, above, row, width, [](Pixel left, Pixel up, Pixel) {
            return __builtin_convertvector((widen(left) + widen(up)) >> 1, Pixel);
        });
        return true;
    case 4:
        add_differences(from, above, row, width, nearest_neighbour);
        return true;
    default:
        return false;
    }
}

}

bool decode_png_strips(std::string_view png, const ImageHeader& header, RowTarget target)
{
    constexpr std::string_view rgba_of_8_bits("\x08\x06\0\0\0", 5);
    if (png.substr(details, rgba_of_8_bits.size()) != rgba_of_8_bits) return false;
    const std::size_t row_size = std::size_t(header.width) * 4;
    const std::uint32_t strip_height = png_rows_per_strip(row_size);
    const std::size_t count = (header.height + strip_height - 1) / strip_height;
    std::vector<std::string_view> chunks = find_data_chunks(png);
    if (count < 2 || chunks.size() != count + 1 || chunks.back().size() != 4 || chunks[0].size() < 2) {
        return false;
    }
    chunks[0].remove_prefix(2);

    const std::size_t first = target.first_row / strip_height;
    const std::size_t last = (std::min(target.end_row, header.height) - 1) / strip_height;
    std::vector<uLong> checksums(count);
    std::atomic<bool> is_whole = true;
    const auto height_of = [&](std::size_t strip) {
        return std::min<std::size_t>(strip_height, header.height - strip * strip_height);
    };
    run_in_parallel(last - first + 1, 1, [&](std::size_t begin, std::size_t end) {
        std::vector<std::uint8_t> rows;
        for (std::size_t i = first + begin; i < first + end && is_whole; ++i) {
            rows.resize(height_of(i) * (row_size + 1));
            // The first row must not refer to the one above, which another thread writes.
            bool fits = inflate_strip(chunks[i], i + 1 == count, rows) && rows[0] <= 1;
            checksums[i] = adler32_z(adler32(0, nullptr, 0), rows.data(), rows.size());
            for (std::size_t y = 0; y < height_of(i) && fits && target.keeps_rows(); ++y) {
                std::uint8_t* row = target.row(std::uint32_t(i * strip_height + y));
                const std::uint8_t* above = y > 0 ? row - row_size : nullptr;
                fits = restore_row(&rows[y * (row_size + 1)], above, row, header.width);
            }
            if (!fits) is_whole = false;
        }
    });
    if (!is_whole) return false;
    if (last - first + 1 < count) return true;

    uLong checksum = adler32(0, nullptr, 0);
    for (std::size_t i = 0; i < count; ++i) {
        checksum = adler32_combine(checksum, checksums[i], z_off_t(height_of(i) * (row_size + 1)));
    }
    return checksum == big32(chunks.back(), 0);
}
