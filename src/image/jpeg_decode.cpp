#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include <jerror.h>
#include <jpeglib.h>

#include "base/error.h"
#include "image/colours.h"
#include "image/formats.h"
#include "image/orientation.h"

namespace {

/// libjpeg reports an error by a call that must not return. Every use of the library therefore runs
/// inside run(), in a step that owns nothing.
class Decoder {
public:
    explicit Decoder(std::string_view bytes)
        : Decoder()
    {
        run([&] {
            jpeg_mem_src(&info_, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
            jpeg_save_markers(&info_, JPEG_APP0 + 1, 0xFFFF); // EXIF
            jpeg_save_markers(&info_, JPEG_APP0 + 2, 0xFFFF); // profile
            jpeg_read_header(&info_, TRUE);
        });
    }
    ~Decoder() { jpeg_destroy_decompress(&info_); }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    template <class Step>
    void run(Step step)
    {
        if (setjmp(back_)) {
            if (errors_.msg_code == JERR_EMPTY_IMAGE) throw InternalError(bad_size_text);
            char text[JMSG_LENGTH_MAX];
            errors_.format_message(reinterpret_cast<j_common_ptr>(&info_), text);
            throw InternalError(std::string("JPEG: ") + text);
        }
        step();
    }

    jpeg_decompress_struct& info() { return info_; }

private:
    /// Apart, so that the destructor runs when reading the header fails.
    Decoder()
    {
        info_.err = jpeg_std_error(&errors_);
        errors_.error_exit = fail;
        errors_.emit_message = judge_message;
        info_.client_data = this;
        run([&] { jpeg_create_decompress(&info_); });
    }

    static Decoder& of(j_common_ptr info) { return *static_cast<Decoder*>(info->client_data); }

    static void fail(j_common_ptr info) { std::longjmp(of(info).back_, 1); }

    /// The library fills what is missing with grey and only warns. Other warnings are about oddities that
    /// leave the picture whole; so is a missing end mark, unless more of a progressive picture may follow.
    static void judge_message(j_common_ptr info, int level)
    {
        if (level >= 0) return;
        const int code = info->err->msg_code;
        const jpeg_decompress_struct& image = of(info).info_;
        const bool more_to_come = image.progressive_mode || image.comps_in_scan < image.num_components;
        const bool is_cut_off = code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE
            || (code == JWRN_JPEG_EOF && more_to_come);
        if (is_cut_off) fail(info);
    }

    jpeg_decompress_struct info_{};
    jpeg_error_mgr errors_{};
    std::jmp_buf back_;
};

bool matches(std::string_view bytes)
{
    return bytes.starts_with("\xFF\xD8\xFF");
}

ImageHeader read_header(std::string_view bytes)
{
    Decoder decoder(bytes);
    const jpeg_decompress_struct& info = decoder.info();
    int orientation = 1;
    for (auto marker = info.marker_list; marker && orientation == 1; marker = marker->next) {
        const std::string_view content(reinterpret_cast<const char*>(marker->data), marker->data_length);
        if (content.starts_with("Exif")) orientation = read_exif_orientation(content);
    }
    return {info.image_width, info.image_height, orientation};
}

/// The length of a side when each block of 8 pixels becomes `kept` pixels.
std::uint32_t shrunk(std::uint32_t length, std::uint32_t kept)
{
    return (length * kept + 7) / 8;
}

ImageHeader shrink(const ImageHeader& header, std::uint32_t side)
{
    for (const std::uint32_t kept : {1, 2, 4}) {
        const ImageHeader small{shrunk(header.width, kept), shrunk(header.height, kept), header.orientation};
        if (std::max(small.width, small.height) >= side) return small;
    }
    return header;
}

/// Four-colour JPEG files hold their inks inverted: 255 is no ink.
void convert_inks(std::uint8_t* row, std::uint32_t width)
{
    for (std::uint8_t* pixel = row; pixel < row + std::size_t(width) * 4; pixel += 4) {
        for (int i = 0; i < 3; ++i) pixel[i] = std::uint8_t((pixel[i] * pixel[3] + 127) / 255);
        pixel[3] = 255;
    }
}

std::string read_profile(Decoder& decoder)
{
    JOCTET* data = nullptr;
    unsigned size = 0;
    decoder.run([&] { jpeg_read_icc_profile(&decoder.info(), &data, &size); });
    const std::unique_ptr<JOCTET, decltype(&std::free)> release(data, std::free);
    return data ? std::string(reinterpret_cast<const char*>(data), size) : "";
}

void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    Decoder decoder(bytes);
    jpeg_decompress_struct& info = decoder.info();
    const bool has_inks = info.num_components == 4;
    const std::string profile = read_profile(decoder);
    decoder.run([&] {
        info.out_color_space = has_inks ? JCS_CMYK : JCS_EXT_RGBA;
        info.scale_denom = info.scale_num = 8;
        while (shrunk(info.image_width, info.scale_num) > header.width
            || shrunk(info.image_height, info.scale_num) > header.height) {
            info.scale_num /= 2;
        }
        jpeg_start_decompress(&info);
        while (info.output_scanline < info.output_height) {
            std::uint8_t* row = target.row(info.output_scanline);
            jpeg_read_scanlines(&info, &row, 1);
        }
        jpeg_finish_decompress(&info);
    });
    const Samples samples = has_inks ? Samples::inverted_inks
        : info.num_components == 1   ? Samples::grey
                                     : Samples::rgba;
    if (!convert_to_srgb(profile, samples, header, target) && has_inks && target.keeps_rows()) {
        for (std::uint32_t y = 0; y < header.height; ++y) convert_inks(target.row(y), header.width);
    }
}

}

const ImageFormat jpeg_format{"image/jpeg", matches, read_header, decode, shrink};
