#include "media/mp4_boxes.h"

#include <cstdint>

#include "image/bytes.h"

Mp4Box next_mp4_box(std::string_view& boxes)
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
    const Mp4Box box{boxes.substr(4, 4), boxes.substr(header, size - header)};
    boxes.remove_prefix(size);
    return box;
}

std::string_view find_mp4_box(std::string_view boxes, std::string_view type)
{
    while (!boxes.empty()) {
        const Mp4Box box = next_mp4_box(boxes);
        if (box.type == type) return box.content;
    }
    return {};
}
