#include <array>
#include <atomic>
#include <cstdlib>
#include <new>
#include <string>
#include <vector>

#include <zlib.h>

#include "base/error.h"
#include "base/parallel.h"
#include "image/encode.h"
#include "image/png_strips.h"

namespace {

void append_number(std::string& text, std::uint32_t number)
{
    for (int shift = 24; shift >= 0; shift -= 8) text += char(number >> shift);
}

void append_chunk(std::string& png, std::string_view type, std::string_view content)
{
    append_number(png, std::uint32_t(content.size()));
    const std::size_t begin = png.size();
    png.append(type).append(content);
    append_number(
        png, std::uint32_t(crc32_z(0, reinterpret_cast<const Bytef*>(&png[begin]), png.size() - begin)));
}

/// Writes rows as differences from their neighbours. Of the format's ways to do so the one with the
/// smallest sum of differences is taken for each row.
template <int pixel_size>
class RowFilter {
public:
    explicit RowFilter(std::size_t row_size)
        : size_(row_size)
    {
        for (auto& row : rows_) row.resize(row_size);
    }

    /// Appends the number of the filter and the differences. `above` is null for a row that must not refer
    /// to the one before it.
    void append(const std::uint8_t* row, const std::uint8_t* above, std::vector<std::uint8_t>& output)
    {
        int best = 0;
        std::uint64_t smallest = apply(0, row, row, [](int left, int, int) { return left; });
        const auto consider = [&](int filter, auto predict) {
            const std::uint64_t sum = apply(filter, row, above, predict);
            if (sum < smallest) {
                smallest = sum;
                best = filter;
            }
        };
        if (above) {
            consider(1, [](int, int up, int) { return up; });
            consider(2, [](int left, int up, int) { return (left + up) >> 1; });
            consider(3, nearest_neighbour);
        }
        output.push_back(std::uint8_t(best + 1));
        output.insert(output.end(), rows_[best].begin(), rows_[best].end());
    }

private:
    static int nearest_neighbour(int left, int up, int corner)
    {
        const int to_left = std::abs(up - corner);
        const int to_up = std::abs(left - corner);
        const int to_corner = std::abs(left + up - 2 * corner);
        const int other = to_up <= to_corner ? up : corner;
        return to_left <= to_up && to_left <= to_corner ? left : other;
    }

    template <class Predict>
    std::uint64_t apply(int filter, const std::uint8_t* row, const std::uint8_t* above, Predict predict)
    {
        std::uint8_t* output = rows_[filter].data();
        std::uint64_t sum = 0;
        for (std::size_t i = 0; i < pixel_size; ++i) {
            output[i] = std::uint8_t(row[i] - predict(0, above[i], 0));
        }
        constexpr std::size_t block = 4096; // short enough for a sum of 32 bits
        for (std::size_t begin = pixel_size; begin < size_; begin += block) {
            const std::size_t end = std::min(begin + block, size_);
            std::uint32_t part = 0;
            for (std::size_t i = begin; i < end; ++i) {
                const int predicted = predict(row[i - pixel_size], above[i], above[i - pixel_size]);
                const auto difference = std::int8_t(row[i] - predicted);
                output[i] = std::uint8_t(difference);
                part += std::abs(difference);
            }
            sum += part;
        }
        return sum;
    }

    std::size_t size_;
    std::array<std::vector<std::uint8_t>, 4> rows_;
};

/// One part of a stream without its head; all parts but the last end on a whole byte.
std::string compress(const std::vector<std::uint8_t>& bytes, int level, bool is_last)
{
    // For differences between pixels, looking for runs alone is quicker than the fastest search for
    // repetitions and gives smaller files.
    const int strategy = level == fast_png_level ? Z_RLE : Z_DEFAULT_STRATEGY;
    z_stream stream{};
    if (deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, MAX_MEM_LEVEL, strategy) != Z_OK) {
        throw std::bad_alloc();
    }
    std::string output(deflateBound(&stream, bytes.size()) + 16, '\0');
    stream.next_in = const_cast<Bytef*>(bytes.data());
    stream.avail_in = uInt(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(output.data());
    stream.avail_out = uInt(output.size());
    deflate(&stream, is_last ? Z_FINISH : Z_SYNC_FLUSH);
    output.resize(stream.total_out);
    deflateEnd(&stream);
    return output;
}

struct Strip {
    std::string chunk;
    std::size_t size = 0; // before compression
    uLong checksum = 0;
};

template <int pixel_size>
std::string encode(const std::uint8_t* pixels, std::uint32_t width, std::uint32_t height, int level,
    std::size_t max_bytes = SIZE_MAX)
{
    if (width == 0 || height == 0) throw InternalError("PNG: no pixels");
    const std::size_t row_size = std::size_t(width) * pixel_size;
    const std::uint32_t strip_height = png_rows_per_strip(row_size);
    std::vector<Strip> strips((height + strip_height - 1) / strip_height);

    constexpr std::size_t frame_size = 8 + 25 + 16 + 12; // signature, header, checksum, end
    std::atomic<std::size_t> size = frame_size;
    run_in_parallel(strips.size(), 1, [&](std::size_t begin, std::size_t end) {
        RowFilter<pixel_size> filter(row_size);
        std::vector<std::uint8_t> filtered;
        filtered.reserve(strip_height * (row_size + 1));
        for (std::size_t i = begin; i < end && size <= max_bytes; ++i) {
            filtered.clear();
            const std::size_t top = i * strip_height;
            for (std::size_t y = top; y < std::min<std::size_t>(top + strip_height, height); ++y) {
                const std::uint8_t* row = pixels + y * row_size;
                filter.append(row, y > top ? row - row_size : nullptr, filtered);
            }
            strips[i].size = filtered.size();
            strips[i].checksum = adler32_z(adler32(0, nullptr, 0), filtered.data(), filtered.size());
            const std::string head = i == 0 ? "\x78\x01" : "";
            append_chunk(strips[i].chunk, "IDAT", head + compress(filtered, level, i + 1 == strips.size()));
            size += strips[i].chunk.size();
        }
    });

    if (size > max_bytes) return {};

    uLong checksum = adler32(0, nullptr, 0);
    for (const Strip& strip : strips) {
        checksum = adler32_combine(checksum, strip.checksum, z_off_t(strip.size));
    }
    std::string png;
    png.reserve(size);
    png = "\x89PNG\r\n\x1a\n";
    std::string header;
    append_number(header, width);
    append_number(header, height);
    header += {8, pixel_size == 4 ? 6 : 0, 0, 0, 0}; // bits, colour type, the standard methods
    append_chunk(png, "IHDR", header);
    for (Strip& strip : strips) {
        png += strip.chunk;
        strip.chunk = std::string();
    }
    std::string end;
    append_number(end, std::uint32_t(checksum));
    append_chunk(png, "IDAT", end);
    append_chunk(png, "IEND", {});
    return png;
}

}

std::string encode_png(const Image& image, int level, std::size_t max_bytes)
{
    return encode<4>(image.bytes().data(), image.width(), image.height(), level, max_bytes);
}

std::string encode_grey_png(const GreyImage& image)
{
    return encode<1>(image.values.data(), image.width, image.height, fast_png_level);
}
