#pragma once

#include <string_view>

/// One box of an MP4 or MOV file; `content` is empty at the end and for a damaged one.
struct Mp4Box {
    std::string_view type;
    std::string_view content;
};

/// Takes the next box off the front.
Mp4Box next_mp4_box(std::string_view& boxes);

/// The content of the first box of the type; empty when there is none.
std::string_view find_mp4_box(std::string_view boxes, std::string_view type);
