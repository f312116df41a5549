/*
 * Reads the size and orientation of WebP data and decodes its first frame as RGBA straight into
 * the target. Both steps walk the container with a demuxer, which points into the given bytes
 * without copying them: read_header looks for the EXIF chunk, decode for the frame and then the
 * colour profile.
 */
#include <algorithm>
#include <memory>
#include <string>

#include <webp/decode.h>
#include <webp/demux.h>

#include "base/error.h"
#include "image/colours.h"
#include "image/formats.h"
#include "image/orientation.h"

namespace {

using Demuxer = std::unique_ptr<WebPDemuxer, decltype(&WebPDemuxDelete)>;

[[noreturn]] void fail(int status)
{
    throw InternalError("WebP: error " + std::to_string(status));
}

bool matches(std::string_view bytes)
{
    // The four bytes between the two marks hold a length, which is not compared.
    return bytes.starts_with("RIFF") && bytes.substr(0, 12).ends_with("WEBP");
}

ImageHeader read_header(std::string_view bytes)
{
    const WebPData data{reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
    WebPBitstreamFeatures features;
    const VP8StatusCode status = WebPGetFeatures(data.bytes, data.size, &features);
    if (status != VP8_STATUS_OK) fail(status);
    ImageHeader header{std::uint32_t(features.width), std::uint32_t(features.height)};

    const Demuxer demuxer(WebPDemux(&data), WebPDemuxDelete);
    WebPChunkIterator chunk;
    // Orientation is optional: without a readable container or an EXIF chunk, the header keeps its
    // default.
    if (demuxer && WebPDemuxGetChunk(demuxer.get(), "EXIF", 1, &chunk)) {
        header.orientation
            = read_exif_orientation({reinterpret_cast<const char*>(chunk.chunk.bytes), chunk.chunk.size});
        WebPDemuxReleaseChunkIterator(&chunk);
    }
    return header;
}

/// The first frame of an animation may cover only a part of the picture; the rest is transparent.
void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    const WebPData data{reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
    const Demuxer demuxer(WebPDemux(&data), WebPDemuxDelete);
    WebPIterator frame;
    if (!demuxer || !WebPDemuxGetFrame(demuxer.get(), 1, &frame)) fail(VP8_STATUS_NOT_ENOUGH_DATA);
    // Declared after the demuxer, so that the frame is released before the demuxer it belongs to,
    // also when something throws.
    const std::unique_ptr<WebPIterator, decltype(&WebPDemuxReleaseIterator)> release(
        &frame, WebPDemuxReleaseIterator);

    Image room;
    target = whole_picture(target, header, room);
    // The decoder writes only the frame's own area, so the rest has to be cleared beforehand.
    if (std::uint32_t(frame.width) != header.width || std::uint32_t(frame.height) != header.height) {
        std::fill_n(target.pixels, target.stride * header.height, std::uint8_t(0));
    }

    WebPDecoderConfig config;
    WebPInitDecoderConfig(&config);
    config.options.use_threads = 1;
    config.output.colorspace = MODE_RGBA;
    config.output.is_external_memory = 1;
    std::uint8_t* first = target.row(frame.y_offset) + std::size_t(frame.x_offset) * 4;
    // The size runs from the frame's first pixel to the end of its last line, not to a full
    // stride. A frame of 10 by 3 at a stride of 400 has 2 * 400 + 40 = 840 bytes.
    config.output.u.RGBA = {first, int(target.stride),
        std::size_t(target.stride) * (frame.height - 1) + std::size_t(frame.width) * 4};
    const VP8StatusCode status = WebPDecode(frame.fragment.bytes, frame.fragment.size, &config);
    if (status != VP8_STATUS_OK) fail(status);

    WebPChunkIterator profile;
    if (WebPDemuxGetChunk(demuxer.get(), "ICCP", 1, &profile)) {
        convert_to_srgb({reinterpret_cast<const char*>(profile.chunk.bytes), profile.chunk.size},
            Samples::rgba, header, target);
        WebPDemuxReleaseChunkIterator(&profile);
    }
}

}

const ImageFormat webp_format{"image/webp", matches, read_header, decode};
