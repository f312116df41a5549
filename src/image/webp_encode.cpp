/*
 * Encodes pictures as WebP, with or without loss. Both entry points prepare a WebPConfig and share
 * encode, where the library hands over its output piece by piece and append collects it in a
 * string.
 */
#include <memory>
#include <string>

#include <webp/encode.h>

#include "base/error.h"
#include "image/encode.h"

namespace {

int append(const std::uint8_t* data, std::size_t size, const WebPPicture* picture)
{
    static_cast<std::string*>(picture->custom_ptr)->append(reinterpret_cast<const char*>(data), size);
    return 1;
}

std::string encode(const Image& image, const WebPConfig& config)
{
    std::string output;
    WebPPicture picture;
    WebPPictureInit(&picture);
    const std::unique_ptr<WebPPicture, decltype(&WebPPictureFree)> release(&picture, WebPPictureFree);
    // Has to be set before the import, which stores the pixels as ARGB for lossless encoding and
    // converts them to YUV otherwise.
    picture.use_argb = config.lossless;
    picture.width = int(image.width());
    picture.height = int(image.height());
    picture.writer = append;
    picture.custom_ptr = &output;
    if (!WebPPictureImportRGBA(&picture, image.bytes().data(), int(image.width() * 4))
        || !WebPEncode(&config, &picture)) {
        throw InternalError("图片无法保存为 WebP", LogText{"error " + std::to_string(picture.error_code)});
    }
    return output;
}

}

std::string encode_webp_lossless(const Image& image)
{
    WebPConfig config;
    WebPConfigInit(&config);
    // Level 0 is the fastest and compresses least.
    WebPConfigLosslessPreset(&config, 0);
    // Keeps the colours under fully transparent pixels, which the encoder would otherwise change
    // to save space.
    config.exact = 1;
    config.thread_level = 1;
    return encode(image, config);
}

std::string encode_webp(const Image& image, int quality)
{
    WebPConfig config;
    WebPConfigPreset(&config, WEBP_PRESET_PHOTO, float(quality));
    config.thread_level = 1;
    return encode(image, config);
}
