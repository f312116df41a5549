#include "retouch/blend.h"

#include "base/error.h"
#include "base/parallel.h"
#include "image/decode.h"
#include "image/draw.h"

void blend_through_mask(const Image& source, Image& result, const SelectionMask& mask)
{
    run_in_parallel(result.height(), 16, [&](std::size_t begin, std::size_t end) {
        for (auto y = std::uint32_t(begin); y < end; ++y) {
            const std::uint8_t* from = source.row(y);
            const std::uint8_t* share = mask.row(y);
            std::uint8_t* to = result.row(y);
            for (std::uint32_t x = 0; x < result.width(); ++x, from += 4, to += 4) {
                if (share[x] < 255) mix_pixel(to, from, (255 - share[x]) / 255.0);
            }
        }
    });
}

Image blend_result_through_selection(std::string_view source_bytes, std::string_view result_bytes,
    const Json& selection, std::optional<std::string_view> raster_mask)
{
    const Image source = decode_image_limited(source_bytes);
    Image result = decode_image_limited(result_bytes);
    if (source.width() != result.width() || source.height() != result.height()) {
        throw InternalError("生成结果与原图尺寸不一致");
    }
    blend_through_mask(
        source, result, build_selection_mask(selection, source.width(), source.height(), raster_mask));
    return result;
}
