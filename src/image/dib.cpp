#include "image/dib.h"

#include <algorithm>
#include <bit>
#include <string>
#include <vector>

#include "base/error.h"
#include "image/bytes.h"

namespace {

enum Compression : std::uint32_t { plain = 0, rle8 = 1, rle4 = 2, bit_fields = 3, alpha_bit_fields = 6 };

constexpr std::uint32_t old_header_size = 12;
constexpr std::uint32_t plain_header_size = 40;

[[noreturn]] void fail(const char* text)
{
    throw InternalError(std::string("BMP: ") + text);
}

void read_masks(std::string_view bytes, Dib& dib, std::uint32_t header_size)
{
    if (dib.compression != bit_fields && dib.compression != alpha_bit_fields) {
        if (dib.bits == 16) dib.masks = {0x7C00, 0x03E0, 0x001F, 0};
        if (dib.bits == 32) dib.masks = {0xFF0000, 0xFF00, 0xFF, 0};
        return;
    }
    const bool has_alpha = header_size >= 56 || dib.compression == alpha_bit_fields;
    for (int i = 0; i < (has_alpha ? 4 : 3); ++i) dib.masks[i] = little32(bytes, plain_header_size + i * 4);
    // Behind a short header the masks stand in front of the palette.
    if (header_size == plain_header_size) dib.palette += has_alpha ? 16 : 12;
}

/// The bits under `mask`, scaled to 8.
std::uint8_t pick(std::uint32_t value, std::uint32_t mask, std::uint8_t without_mask)
{
    if (mask == 0) return without_mask;
    const int shift = std::countr_zero(mask);
    const std::uint64_t highest = mask >> shift;
    return std::uint8_t(((value & mask) >> shift) * 255ull / highest);
}

using Palette = std::array<std::array<std::uint8_t, 4>, 256>;

Palette read_palette(std::string_view bytes, const Dib& dib)
{
    Palette palette;
    for (std::size_t i = 0; i < palette.size(); ++i) {
        const std::uint32_t colour
            = read_number(bytes, dib.palette + i * dib.palette_entry_size, 3, ByteOrder::little);
        palette[i] = {std::uint8_t(colour >> 16), std::uint8_t(colour >> 8), std::uint8_t(colour), 255};
    }
    return palette;
}

std::uint8_t* output_row(const Dib& dib, RowTarget target, std::uint32_t number)
{
    return target.row(dib.top_down ? number : dib.height - 1 - number);
}

void decode_plain_rows(std::string_view bytes, const Dib& dib, std::size_t pixels, RowTarget target)
{
    const Palette palette = dib.bits <= 8 ? read_palette(bytes, dib) : Palette();
    const std::size_t size = dib_row_size(dib.width, dib.bits);
    if (pixels > bytes.size() || (bytes.size() - pixels) / size < dib.height) fail("cut off");

    for (std::uint32_t y = 0; y < dib.height; ++y) {
        const std::string_view row = bytes.substr(pixels + y * size, size);
        std::uint8_t* pixel = output_row(dib, target, y);
        for (std::size_t x = 0; x < dib.width; ++x, pixel += 4) {
            if (dib.bits <= 8) {
                const std::size_t bit = x * dib.bits;
                const int number
                    = std::uint8_t(row[bit / 8]) >> (8 - dib.bits - bit % 8) & ((1 << dib.bits) - 1);
                std::copy_n(palette[number].data(), 4, pixel);
            } else if (dib.bits == 24) {
                for (int i = 0; i < 3; ++i) pixel[i] = std::uint8_t(row[x * 3 + 2 - i]);
                pixel[3] = 255;
            } else {
                const std::uint32_t value = dib.bits == 16 ? little16(row, x * 2) : little32(row, x * 4);
                for (int i = 0; i < 4; ++i) pixel[i] = pick(value, dib.masks[i], i == 3 ? 255 : 0);
            }
        }
    }
}

/// Runs of palette numbers. A pair of bytes is a count and a value; a count of 0 makes the second byte a
/// command.
void decode_runs(std::string_view bytes, const Dib& dib, std::size_t at, RowTarget target)
{
    std::vector<std::uint8_t> numbers(std::size_t(dib.width) * dib.height);
    std::uint32_t x = 0, y = 0;
    const auto put = [&](int value) {
        if (x < dib.width && y < dib.height) numbers[std::size_t(y) * dib.width + x] = std::uint8_t(value);
        ++x;
    };
    const auto next = [&] {
        if (at >= bytes.size()) fail("cut off");
        return int(std::uint8_t(bytes[at++]));
    };
    const bool is_half = dib.compression == rle4; // two numbers in a byte, the upper one first

    for (bool done = false; !done && y < dib.height;) {
        const int count = next();
        const int value = next();
        if (count > 0) {
            for (int i = 0; i < count; ++i) put(!is_half ? value : i % 2 ? value & 15 : value >> 4);
        } else if (value == 0) {
            x = 0;
            ++y;
        } else if (value == 1) {
            done = true;
        } else if (value == 2) {
            x += next();
            y += next();
        } else {
            const std::size_t begin = at;
            for (int i = 0, pair = 0; i < value; ++i) {
                if (!is_half || i % 2 == 0) pair = next();
                put(!is_half ? pair : i % 2 ? pair & 15 : pair >> 4);
            }
            at += (at - begin) % 2;
        }
    }

    const Palette palette = read_palette(bytes, dib);
    for (std::uint32_t row = 0; row < dib.height; ++row) {
        std::uint8_t* pixel = output_row(dib, target, row);
        for (std::size_t i = 0; i < dib.width; ++i, pixel += 4) {
            std::copy_n(palette[numbers[std::size_t(row) * dib.width + i]].data(), 4, pixel);
        }
    }
}

}

Dib read_dib(std::string_view bytes)
{
    const std::uint32_t header_size = little32(bytes, 0);
    if (bytes.size() < header_size) fail("cut off");
    Dib dib;
    dib.palette = header_size;
    if (header_size == old_header_size) {
        dib.width = little16(bytes, 4);
        dib.height = little16(bytes, 6);
        dib.bits = little16(bytes, 10);
        dib.palette_entry_size = 3;
    } else if (header_size >= plain_header_size) {
        const auto height = std::int32_t(little32(bytes, 8));
        dib.width = little32(bytes, 4);
        dib.top_down = height < 0;
        dib.height = dib.top_down ? 0u - std::uint32_t(height) : std::uint32_t(height);
        dib.bits = little16(bytes, 14);
        dib.compression = little32(bytes, 16);
    } else {
        fail("unknown header");
    }

    bool is_known = false;
    switch (dib.compression) {
    case plain:
        is_known = std::has_single_bit(unsigned(dib.bits)) ? dib.bits != 2 && dib.bits <= 32 : dib.bits == 24;
        break;
    case rle8:
        is_known = dib.bits == 8;
        break;
    case rle4:
        is_known = dib.bits == 4;
        break;
    case bit_fields:
    case alpha_bit_fields:
        is_known = dib.bits == 16 || dib.bits == 32;
        break;
    }
    if (!is_known) fail("unsupported pixels");

    read_masks(bytes, dib, header_size);
    const std::uint32_t used = header_size >= plain_header_size ? little32(bytes, 32) : 0;
    const std::size_t colours = used > 0 && used <= 256 ? used : dib.bits <= 8 ? 1u << dib.bits : 0;
    dib.pixels = dib.palette + colours * dib.palette_entry_size;
    return dib;
}

void decode_dib(std::string_view bytes, const Dib& dib, std::size_t pixels, RowTarget target)
{
    const bool has_runs = dib.compression == rle8 || dib.compression == rle4;
    (has_runs ? decode_runs : decode_plain_rows)(bytes, dib, pixels, target);
}
