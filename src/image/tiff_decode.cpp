/*
 * Decodes TIFF data held in memory into rows of 8-bit RGBA. The library reaches the bytes through
 * callbacks on a Source, which also keeps its last error text for the exception. decode reads the
 * layout once, unpacks lines or tiles into the target, one plane after another if they are
 * separate, and only then converts whole pixels, since a plane brings just one channel. An
 * embedded profile comes last, except for inks, where it is tried on the raw samples first.
 */
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include <tiffio.h>

#include "base/error.h"
#include "image/colours.h"
#include "image/formats.h"

/// The library's own RGBA reader multiplies colours by alpha, mirrors pictures that want a quarter turn and
/// refuses samples of 32 bits. So it only unpacks here, and the samples are converted row by row. Rare kinds
/// of colours, which have no alpha, are left to that reader.

namespace {

/// The file in memory, and what the library has to say about it.
struct Source {
    // Not owned; the bytes have to stay in place as long as a file is open on them.
    std::string_view bytes;
    std::uint64_t position = 0;
    // Used when the library fails without a message; keep_error overwrites it.
    std::string error = "damaged data";

    static Source& of(thandle_t handle) { return *static_cast<Source*>(handle); }
};

tmsize_t read_bytes(thandle_t handle, void* target, tmsize_t size)
{
    Source& source = Source::of(handle);
    // seek does not limit the position, so it may lie beyond the end. Without this check the
    // subtraction below would wrap round to a huge count.
    if (source.position >= source.bytes.size()) return 0;
    const std::size_t count = std::min<std::size_t>(size, source.bytes.size() - source.position);
    std::memcpy(target, source.bytes.data() + source.position, count);
    source.position += count;
    return tmsize_t(count);
}

toff_t seek(thandle_t handle, toff_t offset, int origin)
{
    Source& source = Source::of(handle);
    // Offsets are unsigned, and a negative one arrives wrapped round; the addition wraps it back.
    // At position 10, an offset of -4 gives 6.
    if (origin == SEEK_CUR) offset += source.position;
    if (origin == SEEK_END) offset += source.bytes.size();
    return source.position = offset;
}

/// Lets the library read strips without a copy of its own.
int map(thandle_t handle, void** base, toff_t* size)
{
    const Source& source = Source::of(handle);
    *base = const_cast<char*>(source.bytes.data());
    *size = source.bytes.size();
    // 1 reports success. The mapping is just a pointer to the caller's bytes, which is why unmap
    // has nothing to release.
    return 1;
}

int keep_error(TIFF*, void* source, const char*, const char* format, va_list arguments)
{
    // Longer messages are cut to 499 characters, and a later one replaces an earlier one. The 1
    // returned keeps the library from calling its global handler as well.
    char text[500];
    std::vsnprintf(text, sizeof text, format, arguments);
    static_cast<Source*>(source)->error = text;
    return 1;
}

struct Closer {
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using File = std::unique_ptr<TIFF, Closer>;

[[noreturn]] void fail(const Source& source)
{
    throw InternalError("TIFF: " + source.error);
}

File open(Source& source)
{
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(
        TIFFOpenOptionsAlloc(), TIFFOpenOptionsFree);
    // These handlers belong to this one file and not to the process, so files decoded at the same
    // time keep their messages apart.
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), keep_error, &source);
    TIFFOpenOptionsSetWarningHandlerExtR(
        options.get(), [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
    const auto write = [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; };
    const auto close = [](thandle_t) { return 0; };
    const auto size = [](thandle_t handle) -> toff_t { return Source::of(handle).bytes.size(); };
    const auto unmap = [](thandle_t, void*, toff_t) { };
    // The library holds on to &source until the file is closed. A Source must therefore outlive
    // its File and stay at its address; callers declare it first.
    File file(
        TIFFClientOpenExt("", "r", &source, read_bytes, write, seek, close, size, map, unmap, options.get()));
    if (!file) fail(source);
    return file;
}

/// Room for a line or a tile. Its size comes from the file, so it is limited, and memory that no data
/// arrives for is never touched.
std::unique_ptr<std::uint8_t[]> make_room(tmsize_t size)
{
    constexpr tmsize_t limit = 640'000'000;
    // The library's size functions return 0 when they fail, so that is refused here too.
    if (size <= 0 || size > limit) throw InternalError("TIFF: lines or tiles are too large");
    // Plain new leaves the bytes unset, whereas make_unique would write zeros to all of them.
    return std::unique_ptr<std::uint8_t[]>(new std::uint8_t[size]);
}

template <class Value>
Value tag(TIFF* file, std::uint32_t name)
{
    // Value must be exactly the type the library stores for this tag, since it writes through an
    // untyped pointer. A tag that is missing and has no default gives 0.
    Value value{};
    TIFFGetFieldDefaulted(file, name, &value);
    return value;
}

/// How the samples of a picture lie in the file and what they mean.
struct Layout {
    int bits;
    int format; // SAMPLEFORMAT_…
    int samples; // per pixel
    int photometric;
    bool separate; // one plane after the other
    // 0 makes decode hand the file to read_rare_colours. A palette number counts as one sample.
    int colours; // samples that are colours; an alpha sample may follow
    bool has_alpha = false;
    bool alpha_multiplied_in = false;
    // Tables for red, green and blue with 16 bits per entry, owned by the open file. They are null
    // for pictures without a palette.
    const std::uint16_t* palette[3] = {};
};

/// 0 for colours that are not converted here.
int count_colours(int photometric)
{
    switch (photometric) {
    case PHOTOMETRIC_MINISWHITE:
    case PHOTOMETRIC_MINISBLACK:
    case PHOTOMETRIC_PALETTE:
        return 1;
    case PHOTOMETRIC_RGB:
        return 3;
    case PHOTOMETRIC_SEPARATED:
        return 4;
    default:
        return 0;
    }
}

Layout read_layout(TIFF* file)
{
    Layout layout{};
    layout.bits = tag<std::uint16_t>(file, TIFFTAG_BITSPERSAMPLE);
    layout.format = tag<std::uint16_t>(file, TIFFTAG_SAMPLEFORMAT);
    layout.samples = tag<std::uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL);
    layout.photometric = tag<std::uint16_t>(file, TIFFTAG_PHOTOMETRIC);
    layout.separate = tag<std::uint16_t>(file, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE;

    if (layout.photometric == PHOTOMETRIC_YCBCR
        && tag<std::uint16_t>(file, TIFFTAG_COMPRESSION) == COMPRESSION_JPEG) {
        // In this mode the JPEG codec turns YCbCr into RGB itself, so the samples are treated as
        // RGB from here on. It has to be set before the size of a line or tile is asked for, which
        // depends on it.
        TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
        layout.photometric = PHOTOMETRIC_RGB;
    }
    layout.colours = count_colours(layout.photometric);
    if (layout.colours == 0) return layout;
    if (layout.photometric == PHOTOMETRIC_PALETTE
        && !TIFFGetField(
            file, TIFFTAG_COLORMAP, &layout.palette[0], &layout.palette[1], &layout.palette[2])) {
        throw InternalError("TIFF: no palette");
    }

    const bool is_float = layout.format == SAMPLEFORMAT_IEEEFP;
    const bool known_bits = is_float ? layout.bits == 32 || layout.bits == 64
                                     : layout.bits == 1 || layout.bits == 2 || layout.bits == 4
            || layout.bits == 8 || layout.bits == 16 || layout.bits == 32;
    const bool known_format
        = is_float || layout.format == SAMPLEFORMAT_UINT || layout.format == SAMPLEFORMAT_VOID;
    // With fewer samples than colours, unpack would read past the pixel. Palette numbers may have
    // 8 bits at most, since each has to fit into the one byte that unpack stores.
    if (!known_bits || !known_format || layout.samples < layout.colours
        || (layout.palette[0] && layout.bits > 8)) {
        throw InternalError("TIFF: unsupported samples");
    }

    std::uint16_t extra_count = 0;
    const std::uint16_t* extra = nullptr;
    TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &extra_count, &extra);
    // Inks fill all four channels of a pixel; their alpha is left out. Some programs write alpha unnamed.
    if (layout.samples > layout.colours && layout.colours < 4) {
        // Only the first extra sample is looked at. Four RGB samples without an entry are read as
        // colours and plain alpha, while an entry that says "unspecified" means no alpha.
        const int kind = extra_count > 0 ? extra[0] : EXTRASAMPLE_UNASSALPHA;
        layout.alpha_multiplied_in = kind == EXTRASAMPLE_ASSOCALPHA;
        layout.has_alpha = kind != EXTRASAMPLE_UNSPECIFIED;
    }
    return layout;
}

template <class Value>
Value load(const std::uint8_t* row, std::size_t index)
{
    Value value;
    // Copied because a row of bytes need not be aligned for Value. The index counts values, not
    // bytes.
    std::memcpy(&value, row + index * sizeof value, sizeof value);
    return value;
}

std::uint8_t from_fraction(double value)
{
    // 0.5 gives 127.5, which rounds to 128; 1.7 is cut to 1 and gives 255.
    return value > 0 ? std::uint8_t(std::lround(std::min(value, 1.0) * 255)) : 0; // also for NaN
}

/// The sample `index` of a row as 8 bits. Palette numbers stay as they are.
std::uint8_t read_sample(const Layout& layout, const std::uint8_t* row, std::size_t index)
{
    if (layout.format == SAMPLEFORMAT_IEEEFP) {
        return from_fraction(layout.bits == 32 ? load<float>(row, index) : load<double>(row, index));
    }
    switch (layout.bits) {
    case 8:
        return row[index];
    case 16:
        // 65535 is 255 * 257, so dividing by 257 maps the full range, and adding 128 rounds to the
        // nearest: 32768 becomes 32896 / 257 = 128.
        return std::uint8_t((load<std::uint16_t>(row, index) + 128u) / 257u);
    case 32:
        return from_fraction(load<std::uint32_t>(row, index) / double(UINT32_MAX));
    default: {
        const int highest = (1 << layout.bits) - 1;
        // Samples of 1, 2 or 4 bits are packed from the highest bit down and never cross a byte.
        // With 2 bits, sample 5 starts at bit 10, so byte 1 is shifted right by 4. A value of 2
        // out of 3 then becomes 170.
        const std::size_t bit = index * layout.bits;
        const int value = (row[bit / 8] >> (8 - layout.bits - bit % 8)) & highest;
        return std::uint8_t(layout.palette[0] ? value : value * 255 / highest);
    }
    }
}

/// Copies `width` samples of each channel the row holds: all of them, or only those of one plane.
void unpack(
    const Layout& layout, const std::uint8_t* row, std::uint32_t width, int plane, std::uint8_t* pixels)
{
    const int kept = layout.colours + (layout.has_alpha ? 1 : 0);
    if (layout.separate) {
        // The row holds a single channel here, so x alone is the index, and the plane number is
        // the channel to fill.
        for (std::size_t x = 0; x < width; ++x) pixels[x * 4 + plane] = read_sample(layout, row, x);
    } else {
        for (std::size_t x = 0; x < width; ++x) {
            for (int i = 0; i < kept; ++i) {
                // Samples beyond the kept ones are stepped over. The target has four bytes per
                // pixel in any case, so grey with alpha fills channels 0 and 1 for now.
                pixels[x * 4 + i] = read_sample(layout, row, x * layout.samples + i);
            }
        }
    }
}

/// Turns the unpacked samples of one pixel into red, green, blue and alpha.
void convert_pixel(const Layout& layout, std::uint8_t* pixel)
{
    // Alpha lies right behind the colours, which is channel 1 for grey. It must be fetched before
    // the colours are spread over that channel.
    const std::uint8_t alpha = layout.has_alpha ? pixel[layout.colours] : 255;
    switch (layout.photometric) {
    case PHOTOMETRIC_MINISWHITE:
        pixel[0] = 255 - pixel[0];
        [[fallthrough]];
    case PHOTOMETRIC_MINISBLACK:
        pixel[1] = pixel[2] = pixel[0];
        break;
    case PHOTOMETRIC_PALETTE: {
        // Kept aside, because the first round of the loop overwrites pixel[0].
        const std::uint8_t number = pixel[0];
        for (int i = 0; i < 3; ++i) pixel[i] = std::uint8_t((layout.palette[i][number] + 128u) / 257u);
        break;
    }
    case PHOTOMETRIC_SEPARATED:
        for (int i = 0; i < 3; ++i) {
            // Each ink and the black take away light one after the other: ink 100 with black 55
            // leaves 155 * 200 / 255, rounded to 122.
            pixel[i] = std::uint8_t(((255 - pixel[i]) * (255 - pixel[3]) + 127) / 255);
        }
        break;
    }
    // Divides alpha out again, with rounding: colour 64 at alpha 128 becomes 128. Colours greater
    // than their alpha are cut to 255, and alpha 0 is left alone since it cannot be divided by.
    if (layout.alpha_multiplied_in && alpha > 0) {
        for (int i = 0; i < 3; ++i) {
            pixel[i] = std::uint8_t(std::min(255, (pixel[i] * 255 + alpha / 2) / alpha));
        }
    }
    pixel[3] = alpha;
}

void read_scanlines(TIFF* file, const Source& source, const Layout& layout, const ImageHeader& header,
    int plane, RowTarget target)
{
    const auto line = make_room(TIFFScanlineSize(file));
    // Lines are read from the top down, because a compressed strip can only be unpacked from its
    // start.
    for (std::uint32_t y = 0; y < header.height; ++y) {
        if (TIFFReadScanline(file, line.get(), y, std::uint16_t(plane)) != 1) fail(source);
        unpack(layout, line.get(), header.width, plane, target.row(y));
    }
}

void read_tiles(TIFF* file, const Source& source, const Layout& layout, const ImageHeader& header, int plane,
    RowTarget target)
{
    const auto tile_width = tag<std::uint32_t>(file, TIFFTAG_TILEWIDTH);
    const auto tile_height = tag<std::uint32_t>(file, TIFFTAG_TILELENGTH);
    const tmsize_t row_size = TIFFTileRowSize(file);
    // A tile side of 0 would keep the loops below from advancing, but the tile size is then 0 too
    // and make_room throws.
    const auto tile = make_room(TIFFTileSize(file));

    for (std::uint32_t top = 0; top < header.height; top += tile_height) {
        for (std::uint32_t left = 0; left < header.width; left += tile_width) {
            if (TIFFReadTile(file, tile.get(), left, top, 0, std::uint16_t(plane)) < 0) fail(source);
            // Tiles at the right and lower edges reach beyond the picture, and only the part
            // inside is unpacked. At a width of 100 with tiles of 64, the second starts at 64 and
            // gives 36 pixels per row. The source still advances by full tile rows.
            const std::uint32_t width = std::min(tile_width, header.width - left);
            for (std::uint32_t y = 0; y < std::min(tile_height, header.height - top); ++y) {
                std::uint8_t* pixels = target.row(top + y) + std::size_t(left) * 4;
                unpack(layout, tile.get() + y * row_size, width, plane, pixels);
            }
        }
    }
}

void read_rare_colours(TIFF* file, const Source& source, const ImageHeader& header, RowTarget target)
{
    Image room;
    // The library's reader fills the whole picture in one call, so single rows will not do. `room`
    // is declared out here to live as long as the target is used.
    target = whole_picture(target, header, room);
    TIFFSetField(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT); // so that it leaves the turning to others
    // The reader packs red into the lowest byte of each number, which puts the bytes in the order
    // red, green, blue, alpha on little-endian processors.
    auto* pixels = reinterpret_cast<std::uint32_t*>(target.pixels);
    // The last argument makes the reader stop at the first error and report it.
    if (!TIFFReadRGBAImageOriented(file, header.width, header.height, pixels, ORIENTATION_TOPLEFT, 1)) {
        fail(source);
    }
}

bool matches(std::string_view bytes)
{
    // The lengths are given because the marks contain a zero byte, where a plain literal would
    // end.
    return bytes.starts_with(std::string_view("II*\0", 4)) || bytes.starts_with(std::string_view("MM\0*", 4));
}

ImageHeader read_header(std::string_view bytes)
{
    Source source{bytes};
    const File file = open(source);
    const auto orientation = tag<std::uint16_t>(file.get(), TIFFTAG_ORIENTATION);
    return {tag<std::uint32_t>(file.get(), TIFFTAG_IMAGEWIDTH),
        tag<std::uint32_t>(file.get(), TIFFTAG_IMAGELENGTH),
        orientation >= 1 && orientation <= 8 ? orientation : 1};
}

std::string_view read_profile(TIFF* file)
{
    std::uint32_t size = 0;
    const void* data = nullptr;
    const bool has_profile = TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &data);
    // Points into memory of the open file, so it must not be used after that is closed.
    return has_profile ? std::string_view(static_cast<const char*>(data), size) : "";
}

void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    Source source{bytes};
    const File file = open(source);
    const Layout layout = read_layout(file.get());
    if (layout.colours == 0) return read_rare_colours(file.get(), source, header, target);
    // Separate planes behind the colours and alpha are not read at all. Interleaved samples need a
    // single pass.
    const int planes = layout.separate ? layout.colours + (layout.has_alpha ? 1 : 0) : 1;
    for (int plane = 0; plane < planes; ++plane) {
        const auto read = TIFFIsTiled(file.get()) ? read_tiles : read_scanlines;
        read(file.get(), source, layout, header, plane, target);
    }
    // Without kept rows there is nothing left to convert, but the reading above has still thrown
    // on damaged data.
    if (!target.keeps_rows()) return;
    const std::string_view profile = read_profile(file.get());
    const bool has_inks = layout.photometric == PHOTOMETRIC_SEPARATED;
    // The profile needs all four inks as they are in the file. If it was applied, convert_pixel
    // must not run, as it would take the result for inks; if not, convert_pixel mixes them
    // plainly.
    if (has_inks && convert_to_srgb(profile, Samples::inks, header, target)) return;
    for (std::uint32_t y = 0; y < header.height; ++y) {
        std::uint8_t* row = target.row(y);
        for (std::size_t x = 0; x < header.width; ++x) convert_pixel(layout, row + x * 4);
    }
    // A palette picture has one sample per pixel too, but its colours come from an RGB table, so
    // its profile is applied to RGBA.
    const bool is_grey = layout.colours == 1 && !layout.palette[0];
    if (!has_inks) convert_to_srgb(profile, is_grey ? Samples::grey : Samples::rgba, header, target);
}

}

const ImageFormat tiff_format{"image/tiff", matches, read_header, decode};
