/*
 * Scales a picture to fit a square by area averaging, starting either from decoded pixels or from
 * an encoded file.
 */
#include "image/thumbnail.h"

#include "image/decode.h"
#include "image/picture_slot.h"
#include "image/resample.h"

Image draw_thumbnail(const Image& picture, std::uint32_t side)
{
    const auto [width, height] = fit_within(picture.width(), picture.height(), side, side);
    return resample(picture, width, height, Filter::area);
}

Image draw_thumbnail(std::string_view picture, std::uint64_t pixel_cap, std::uint32_t side)
{
    const PictureSlot slot({picture});
    const ImageSize size = read_image_size(picture, pixel_cap);
    const auto [width, height] = fit_within(size.width, size.height, side, side);
    // The final size comes from the header, so it does not depend on how large decode_image_for
    // delivers the picture.
    return resample(decode_image_for(picture, pixel_cap, side), width, height, Filter::area);
}
