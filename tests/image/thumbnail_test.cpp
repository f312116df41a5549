/*
 * Draws thumbnails straight from encoded JPEG and PNG files and compares them with the long way, a
 * full decode followed by the area filter. Both ways start from the same file, so the loss from
 * JPEG encoding is not counted as a difference. The sizes run from a single pixel to an
 * enlargement.
 */
#include "image/thumbnail.h"

#include <cstdlib>

#include <gtest/gtest.h>

#include "base/error.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/resample.h"

namespace {

/// A colour for each place, so that any shift shows.
Image gradient(std::uint32_t width, std::uint32_t height)
{
    Image image(width, height);
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            std::uint8_t* const pixel = image.at(x, y);
            pixel[0] = std::uint8_t(x * 255 / width);
            pixel[1] = std::uint8_t(y * 255 / height);
            pixel[2] = 128;
            pixel[3] = 255;
        }
    }
    return image;
}

TEST(Thumbnail, TheShortWayGivesTheSamePicture)
{
    const Image picture = gradient(1003, 757);
    for (const std::string& file : {encode_jpeg(picture, 95), encode_png(picture)}) {
        for (const std::uint32_t side : {1u, 60u, 126u, 127u, 300u, 502u, 700u, 1003u, 1500u}) {
            const Image small = draw_thumbnail(file, large_pixel_cap, side);
            const auto [width, height] = fit_within(1003, 757, side, side);
            // The sizes must agree before the bytes are compared, since the loop below indexes
            // both images by the length of one.
            ASSERT_EQ(small.width(), width);
            ASSERT_EQ(small.height(), height);
            const Image expected = resample(decode_image_limited(file), width, height, Filter::area);
            int most = 0;
            for (std::size_t i = 0; i < small.bytes().size(); ++i) {
                most = std::max(most, std::abs(small.bytes()[i] - expected.bytes()[i]));
            }
            EXPECT_LE(most, 3) << side;
        }
    }
    // The picture has 759,271 pixels, so a cap of 1000 refuses it however small the thumbnail is.
    EXPECT_THROW(draw_thumbnail(encode_png(picture), 1000, 60), InternalError);
}

}
