#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <string>

#include <jpeglib.h>

#include "base/error.h"
#include "image/encode.h"

namespace {

struct Encoder {
    jpeg_compress_struct info{};
    jpeg_error_mgr errors{};
    std::jmp_buf back;
    unsigned char* output = nullptr; // allocated by the library
    unsigned long size = 0;
    bool is_too_long = false;

    ~Encoder()
    {
        jpeg_destroy_compress(&info);
        std::free(output);
    }
};

}

std::string encode_jpeg(const Image& image, int quality, std::size_t max_bytes)
{
    const auto encoder = std::make_unique<Encoder>();
    jpeg_compress_struct& info = encoder->info;
    info.err = jpeg_std_error(&encoder->errors);
    info.client_data = encoder.get();
    // libjpeg reports an error by a call that must not return.
    encoder->errors.error_exit
        = [](j_common_ptr failed) { std::longjmp(static_cast<Encoder*>(failed->client_data)->back, 1); };
    if (setjmp(encoder->back)) {
        if (encoder->is_too_long) return {};
        char text[JMSG_LENGTH_MAX];
        encoder->errors.format_message(reinterpret_cast<j_common_ptr>(&info), text);
        throw InternalError("图片无法保存为 JPEG", LogText{text});
    }

    jpeg_create_compress(&info);
    if (max_bytes != SIZE_MAX) {
        encoder->size = max_bytes + 1;
        encoder->output = static_cast<unsigned char*>(std::malloc(encoder->size));
        if (!encoder->output) throw std::bad_alloc();
    }
    jpeg_mem_dest(&info, &encoder->output, &encoder->size);
    if (max_bytes != SIZE_MAX) {
        // Instead of getting more room when its buffer is full.
        info.dest->empty_output_buffer = [](j_compress_ptr full) -> boolean {
            auto* const encoder = static_cast<Encoder*>(full->client_data);
            encoder->is_too_long = true;
            std::longjmp(encoder->back, 1);
        };
    }
    info.image_width = image.width();
    info.image_height = image.height();
    info.input_components = 4;
    info.in_color_space = JCS_EXT_RGBX;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, quality, TRUE);
    // Colours at full resolution: the pictures go to models that look at details.
    info.comp_info[0].h_samp_factor = info.comp_info[0].v_samp_factor = 1;
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        auto* row = const_cast<std::uint8_t*>(image.row(info.next_scanline));
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    return {reinterpret_cast<const char*>(encoder->output), encoder->size};
}
