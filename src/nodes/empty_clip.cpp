#include "nodes/empty_clip.h"

#include <cstdint>

#include "image/bytes.h"

namespace {

constexpr std::size_t shortest_file = 44;

/// The sound data of a WAV file has no length.
bool has_empty_data(std::string_view wav)
{
    std::size_t at = 12;
    while (at + 8 <= wav.size()) {
        const std::size_t size = little32(wav, at + 4);
        if (wav.substr(at, 4) == "data") return size == 0;
        at += 8 + size + size % 2;
    }
    return false;
}

/// One box of an MP4 file; `content` is empty at the end and for a damaged one.
struct Box {
    std::string_view type;
    std::string_view content;
};

/// Takes the next box off the front.
Box next_box(std::string_view& boxes)
{
    std::uint64_t size = read_number(boxes, 0, 4, ByteOrder::big);
    std::size_t header = 8;
    if (size == 1) {
        size = std::uint64_t(read_number(boxes, 8, 4, ByteOrder::big)) << 32
            | read_number(boxes, 12, 4, ByteOrder::big);
        header = 16;
    } else if (size == 0) {
        size = boxes.size(); // up to the end
    }
    if (size < header || size > boxes.size()) {
        boxes = {};
        return {};
    }
    const Box box{boxes.substr(4, 4), boxes.substr(header, size - header)};
    boxes.remove_prefix(size);
    return box;
}

std::string_view find_box(std::string_view boxes, std::string_view type)
{
    while (!boxes.empty()) {
        const Box box = next_box(boxes);
        if (box.type == type) return box.content;
    }
    return {};
}

}

bool is_empty_clip(std::string_view bytes)
{
    if (bytes.size() < shortest_file) return true;
    if (bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WAVE") return has_empty_data(bytes);
    const std::string_view movie = find_box(bytes, "moov");
    return !movie.empty() && find_box(movie, "trak").empty();
}
