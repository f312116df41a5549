#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <vector>

#include <zlib.h>

#include "base/error.h"
#include "base/parallel.h"
#include "image/encode.h"

/// Strips of rows are compressed side by side, each into an IDAT chunk of its own. Every strip but the last
/// ends on a whole byte, so that together they are one stream.

namespace {

constexpr std::size_t strip_size = 1 << 20;

struct Strip {
    std::string chunk; // the whole IDAT chunk
    std::uint32_t adler = 0; // of the filtered rows
    std::size_t size = 0;
};

void append_number(std::string& text, std::uint32_t number)
{
    for (int shift = 24; shift >= 0; shift -= 8) text += char(number >> shift);
}

void append_chunk(std::string& png, std::string_view type, std::string_view content)
{
    append_number(png, content.size());
    const std::size_t begin = png.size();
    png.append(type).append(content);
    append_number(png, crc32(0, reinterpret_cast<const Bytef*>(png.data() + begin), png.size() - begin));
}

/// Tries the five filters of the format on a row and keeps the one with the smallest sum of differences.
template <int bytes_per_pixel>
class RowFilter {
public:
    explicit RowFilter(std::size_t row_size)
        : size_(row_size)
        , nothing_(row_size + bytes_per_pixel)
    {
        for (int i = 0; i < 5; ++i) {
            rows_[i].resize(row_size + 1);
            rows_[i][0] = std::uint8_t(i);
        }
    }

    /// `above` is null for the first row. The result begins with the number of its filter.
    const std::vector<std::uint8_t>& filter(const std::uint8_t* row, const std::uint8_t* above)
    {
        if (!above) above = nothing_.data();
        std::array<std::uint64_t, 5> sums{};
        const auto put = [&](int filter, std::size_t i, int value) {
            rows_[filter][i + 1] = std::uint8_t(value);
            sums[filter] += std::abs(std::int8_t(value));
        };
        for (std::size_t i = 0; i < bytes_per_pixel; ++i) {
            put(0, i, row[i]);
            put(1, i, row[i]);
            put(2, i, row[i] - above[i]);
            put(3, i, row[i] - above[i] / 2);
            put(4, i, row[i] - above[i]);
        }
        sums[0] += apply(0, row, above, [](int, int, int) { return 0; });
        sums[1] += apply(1, row, above, [](int left, int, int) { return left; });
        sums[2] += apply(2, row, above, [](int, int up, int) { return up; });
        sums[3] += apply(3, row, above, [](int left, int up, int) { return (left + up) >> 1; });
        sums[4] += apply(4, row, above, predict);
        return rows_[std::min_element(sums.begin(), sums.end()) - sums.begin()];
    }

private:
    static int predict(int left, int up, int corner)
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
        std::uint8_t* output = rows_[filter].data() + 1;
        std::uint64_t sum = 0;
        constexpr std::size_t block = 4096; // short enough for a sum of 32 bits
        for (std::size_t begin = bytes_per_pixel; begin < size_; begin += block) {
            const std::size_t end = std::min(begin + block, size_);
            std::uint32_t part = 0;
            for (std::size_t i = begin; i < end; ++i) {
                const int value = std::int8_t(
                    row[i] - predict(row[i - bytes_per_pixel], above[i], above[i - bytes_per_pixel]));
                output[i] = std::uint8_t(value);
                part += std::abs(value);
            }
            sum += part;
        }
        return sum;
    }

    std::size_t size_;
    std::vector<std::uint8_t> nothing_;
    std::array<std::vector<std::uint8_t>, 5> rows_;
};

class Deflater {
public:
    explicit Deflater(int level)
    {
        if (deflateInit2(&stream_, level, Z_DEFLATED, -MAX_WBITS, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY)
            != Z_OK) {
            throw std::bad_alloc();
        }
    }
    ~Deflater() { deflateEnd(&stream_); }
    Deflater(const Deflater&) = delete;
    Deflater& operator=(const Deflater&) = delete;

    void add(const std::vector<std::uint8_t>& bytes, int flush, std::string& output)
    {
        stream_.next_in = const_cast<Bytef*>(bytes.data());
        stream_.avail_in = uInt(bytes.size());
        do {
            stream_.next_out = buffer_.data();
            stream_.avail_out = uInt(buffer_.size());
            deflate(&stream_, flush);
            output.append(reinterpret_cast<char*>(buffer_.data()), buffer_.size() - stream_.avail_out);
        } while (stream_.avail_out == 0);
    }

private:
    z_stream stream_{};
    std::array<Bytef, 1 << 16> buffer_;
};

template <int bytes_per_pixel>
std::string encode(const std::uint8_t* pixels, std::uint32_t width, std::uint32_t height, int level)
{
    if (width == 0 || height == 0) throw InternalError("PNG: no pixels");
    const std::size_t row_size = std::size_t(width) * bytes_per_pixel;
    const std::size_t rows_per_strip = std::max<std::size_t>(1, strip_size / row_size);
    std::vector<Strip> strips((height + rows_per_strip - 1) / rows_per_strip);

    run_in_parallel(strips.size(), 1, [&](std::size_t begin, std::size_t end) {
        RowFilter<bytes_per_pixel> filter(row_size);
        for (std::size_t i = begin; i < end; ++i) {
            Strip& strip = strips[i];
            Deflater deflater(level);
            std::string content;
            // The head of the whole stream: a window of 32 KB.
            if (i == 0) content = "\x78\x01";
            const std::size_t last = std::min<std::size_t>(height, (i + 1) * rows_per_strip) - 1;
            strip.adler = adler32(0, nullptr, 0);
            for (std::size_t y = i * rows_per_strip; y <= last; ++y) {
                const std::uint8_t* row = pixels + y * row_size;
                const auto& filtered = filter.filter(row, y == 0 ? nullptr : row - row_size);
                strip.adler = adler32_z(strip.adler, filtered.data(), filtered.size());
                strip.size += filtered.size();
                const int at_end = last == height - 1 ? Z_FINISH : Z_SYNC_FLUSH;
                deflater.add(filtered, y == last ? at_end : Z_NO_FLUSH, content);
            }
            append_chunk(strip.chunk, "IDAT", content);
        }
    });

    std::size_t size = 100;
    uLong adler = adler32(0, nullptr, 0);
    for (const Strip& strip : strips) {
        adler = adler32_combine(adler, strip.adler, z_off_t(strip.size));
        size += strip.chunk.size();
    }
    std::string png;
    png.reserve(size);
    png = "\x89PNG\r\n\x1a\n";
    std::string header;
    append_number(header, width);
    append_number(header, height);
    header += {8, bytes_per_pixel == 4 ? 6 : 0, 0, 0, 0}; // bits, colour type, three standard methods
    append_chunk(png, "IHDR", header);
    for (Strip& strip : strips) {
        png += strip.chunk;
        strip.chunk = {};
    }
    std::string end;
    append_number(end, std::uint32_t(adler));
    append_chunk(png, "IDAT", end);
    append_chunk(png, "IEND", {});
    return png;
}

}

std::string encode_png(const Image& image, int level)
{
    return encode<4>(image.bytes().data(), image.width(), image.height(), level);
}

std::string encode_grey_png(const GreyImage& image)
{
    return encode<1>(image.values.data(), image.width, image.height, fast_png_level);
}
