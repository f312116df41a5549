#include "nodes/empty_clip.h"

#include "image/bytes.h"
#include "media/mp4_boxes.h"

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

}

bool is_empty_clip(std::string_view bytes)
{
    if (bytes.size() < shortest_file) return true;
    if (bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WAVE") return has_empty_data(bytes);
    const std::string_view movie = find_mp4_box(bytes, "moov");
    return !movie.empty() && find_mp4_box(movie, "trak").empty();
}
