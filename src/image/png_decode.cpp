#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include <spng.h>

#include "base/error.h"
#include "image/colours.h"
#include "image/formats.h"
#include "image/orientation.h"
#include "image/png_strips.h"

namespace {

using Context = std::unique_ptr<spng_ctx, decltype(&spng_ctx_free)>;

void check(int result)
{
    if (result != SPNG_OK) throw InternalError(std::string("PNG: ") + spng_strerror(result));
}

Context open(std::string_view bytes)
{
    Context context(spng_ctx_new(0), spng_ctx_free);
    if (!context) throw std::bad_alloc();
    // A damaged comment or profile is no reason to refuse the picture.
    check(spng_set_crc_action(context.get(), SPNG_CRC_ERROR, SPNG_CRC_DISCARD));
    check(spng_set_png_buffer(context.get(), bytes.data(), bytes.size()));
    return context;
}

bool matches(std::string_view bytes)
{
    return bytes.starts_with("\x89PNG\r\n\x1a\n");
}

ImageHeader read_header(std::string_view bytes)
{
    const Context context = open(bytes);
    spng_ihdr header;
    const int result = spng_get_ihdr(context.get(), &header);
    if (result == SPNG_EWIDTH || result == SPNG_EHEIGHT) return {};
    check(result);

    spng_exif exif;
    const bool has_exif = spng_get_exif(context.get(), &exif) == SPNG_OK;
    return {header.width, header.height, has_exif ? read_exif_orientation({exif.data, exif.length}) : 1};
}

/// The columns of a row that one pass of an interlaced picture sets.
struct PassColumns {
    std::uint8_t first, step;
};
constexpr PassColumns interlaced_columns[] = {{0, 8}, {4, 8}, {0, 4}, {2, 4}, {0, 2}, {1, 2}, {0, 1}};

void round_to_8_bits(const std::uint16_t* wide, std::uint8_t* row, std::uint32_t width, PassColumns columns)
{
    for (std::size_t x = columns.first; x < width; x += columns.step) {
        for (std::size_t i = x * 4; i < x * 4 + 4; ++i) row[i] = std::uint8_t((wide[i] + 128u) / 257u);
    }
}

/// What the file says about its colours, the most exact first.
void convert_colours(spng_ctx* context, bool is_grey, const ImageHeader& header, RowTarget target)
{
    spng_iccp profile;
    std::uint8_t intent;
    if (spng_get_iccp(context, &profile) == SPNG_OK) {
        const std::string_view bytes(profile.profile, profile.profile_len);
        convert_to_srgb(bytes, is_grey ? Samples::grey : Samples::rgba, header, target);
        return;
    }
    if (spng_get_srgb(context, &intent) == SPNG_OK) return;
    ScreenColours colours;
    spng_chrm places;
    double gamma;
    const bool has_places = spng_get_chrm(context, &places) == SPNG_OK;
    const bool has_gamma = spng_get_gama(context, &gamma) == SPNG_OK && gamma > 0;
    // Programs write 1 / 2.2 and mean the curve of sRGB, which is close to it.
    if (has_gamma && std::abs(gamma * 2.2 - 1) > 0.01) colours.gamma = 1 / gamma;
    if (has_places) {
        colours.white = {places.white_point_x, places.white_point_y};
        colours.red = {places.red_x, places.red_y};
        colours.green = {places.green_x, places.green_y};
        colours.blue = {places.blue_x, places.blue_y};
    }
    if (has_places || colours.gamma > 0) convert_to_srgb(colours, header, target);
}

void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    if (decode_png_strips(bytes, header, target)) return;
    const Context context = open(bytes);
    spng_ihdr details;
    check(spng_get_ihdr(context.get(), &details));
    const bool is_wide = details.bit_depth == 16;
    const int format = is_wide ? SPNG_FMT_RGBA16 : SPNG_FMT_RGBA8;
    check(spng_decode_image(context.get(), nullptr, 0, format, SPNG_DECODE_TRNS | SPNG_DECODE_PROGRESSIVE));

    std::vector<std::uint16_t> wide(is_wide ? std::size_t(header.width) * 4 : 0);
    for (int result = SPNG_OK; result != SPNG_EOI;) {
        spng_row_info place;
        check(spng_get_row_info(context.get(), &place));
        std::uint8_t* row = target.row(place.row_num);
        void* output = is_wide ? static_cast<void*>(wide.data()) : row;
        result = spng_decode_row(context.get(), output, std::size_t(header.width) * (is_wide ? 8 : 4));
        if (result != SPNG_EOI) check(result);
        if (is_wide) {
            const bool interlaced = details.interlace_method != SPNG_INTERLACE_NONE;
            round_to_8_bits(wide.data(), row, header.width, interlaced_columns[interlaced ? place.pass : 6]);
        }
    }
    convert_colours(context.get(), (details.color_type & SPNG_COLOR_TYPE_TRUECOLOR) == 0, header, target);
}

}

const ImageFormat png_format{"image/png", matches, read_header, decode};
