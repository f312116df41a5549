#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <gif_lib.h>

#include "base/error.h"
#include "image/formats.h"

namespace {

struct Closer {
    void operator()(GifFileType* file) const { DGifCloseFile(file, nullptr); }
};
using File = std::unique_ptr<GifFileType, Closer>;

[[noreturn]] void fail(int error)
{
    const char* text = GifErrorString(error);
    throw InternalError(std::string("GIF: ") + (text ? text : "damaged data"));
}

int read_bytes(GifFileType* file, GifByteType* target, int size)
{
    auto& rest = *static_cast<std::string_view*>(file->UserData);
    const std::size_t count = std::min(rest.size(), std::size_t(size));
    std::memcpy(target, rest.data(), count);
    rest.remove_prefix(count);
    return int(count);
}

/// `rest` must outlive the file.
File open(std::string_view& rest)
{
    int error = 0;
    File file(DGifOpen(&rest, read_bytes, &error));
    if (!file) fail(error);
    return file;
}

bool matches(std::string_view bytes)
{
    return bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a");
}

ImageHeader read_header(std::string_view bytes)
{
    const File file = open(bytes);
    return {std::uint32_t(file->SWidth), std::uint32_t(file->SHeight)};
}

/// Reads up to the first frame. Returns its transparent colour, or NO_TRANSPARENT_COLOR.
int find_first_frame(GifFileType* file)
{
    int transparent = NO_TRANSPARENT_COLOR;
    for (;;) {
        GifRecordType type;
        if (DGifGetRecordType(file, &type) == GIF_ERROR) fail(file->Error);
        if (type == IMAGE_DESC_RECORD_TYPE) break;
        if (type == TERMINATE_RECORD_TYPE) fail(D_GIF_ERR_NO_IMAG_DSCR);

        int code;
        GifByteType* block;
        int result = DGifGetExtension(file, &code, &block);
        while (result != GIF_ERROR && block) {
            GraphicsControlBlock control;
            if (code == GRAPHICS_EXT_FUNC_CODE
                && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
                transparent = control.TransparentColor;
            }
            result = DGifGetExtensionNext(file, &block);
        }
        if (result == GIF_ERROR) fail(file->Error);
    }
    if (DGifGetImageDesc(file) == GIF_ERROR) fail(file->Error);
    return transparent;
}

using Palette = std::array<std::array<std::uint8_t, 4>, 256>;

/// Numbers without a colour stay transparent.
Palette read_palette(const GifFileType& file, int transparent)
{
    const ColorMapObject* map = file.Image.ColorMap ? file.Image.ColorMap : file.SColorMap;
    if (!map) fail(D_GIF_ERR_NO_COLOR_MAP);
    Palette palette{};
    for (int i = 0; i < std::min(map->ColorCount, 256); ++i) {
        const GifColorType& colour = map->Colors[i];
        if (i != transparent) palette[i] = {colour.Red, colour.Green, colour.Blue, 255};
    }
    return palette;
}

/// The frame may cover only a part of the picture, or reach beyond it.
void decode(std::string_view bytes, const ImageHeader& header, RowTarget target)
{
    const File file = open(bytes);
    const int transparent = find_first_frame(file.get());
    const Palette palette = read_palette(*file, transparent);
    const GifImageDesc& frame = file->Image;
    if (frame.Width <= 0 || frame.Height <= 0) fail(D_GIF_ERR_NO_IMAG_DSCR);

    const std::size_t row_size = std::size_t(header.width) * 4;
    if (std::uint32_t(frame.Width) < header.width || std::uint32_t(frame.Height) < header.height
        || frame.Left > 0 || frame.Top > 0) {
        for (std::uint32_t y = 0; y < header.height; ++y) std::memset(target.row(y), 0, row_size);
    }

    struct Pass {
        int first, step;
    };
    constexpr Pass plain[] = {{0, 1}};
    constexpr Pass interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    const std::span<const Pass> passes = frame.Interlace ? std::span<const Pass>(interlaced) : plain;

    std::vector<GifPixelType> line(frame.Width);
    const int visible = std::clamp(int(header.width) - frame.Left, 0, frame.Width);
    for (const auto [first, step] : passes) {
        for (int y = first; y < frame.Height; y += step) {
            if (DGifGetLine(file.get(), line.data(), frame.Width) == GIF_ERROR) fail(file->Error);
            if (std::uint32_t(frame.Top + y) >= header.height) continue;
            std::uint8_t* pixel = target.row(frame.Top + y) + std::size_t(frame.Left) * 4;
            for (int x = 0; x < visible; ++x, pixel += 4) std::memcpy(pixel, palette[line[x]].data(), 4);
        }
    }
}

}

const ImageFormat gif_format{"image/gif", matches, read_header, decode};
