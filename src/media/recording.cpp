#include "media/recording.h"

#include <algorithm>
#include <cstdint>
#include <exception>
#include <span>

#include "media/ffmpeg.h"
#include "media/mp4_boxes.h"
#include "media/tools.h"
#include "store/files.h"

namespace {

bool is_fragmented(std::string_view mp4)
{
    while (!mp4.empty()) {
        if (next_mp4_box(mp4).type == "moof") return true;
    }
    return false;
}

/// The elements of a WebM file that lead to its duration, and the one with which the film itself begins.
constexpr std::uint64_t webm_header = 0x1A45DFA3, webm_segment = 0x18538067, webm_info = 0x1549A966,
                        webm_duration = 0x4489, webm_tracks = 0x1654AE6B, webm_track_type = 0x83,
                        webm_cluster = 0x1F43B675;

struct WebmElement {
    std::uint64_t id = 0; // 0 at the end and for a damaged one
    std::string_view content;
};

/// Takes a number off the front whose first byte says how many follow. Its length marker stays with an id.
std::uint64_t take_webm_number(std::string_view& bytes, bool is_id)
{
    const unsigned first = bytes.empty() ? 0 : std::uint8_t(bytes[0]);
    std::size_t length = 1;
    while (length <= 8 && !(first & (0x100u >> length))) ++length;
    if (length > 8 || bytes.size() < length) {
        bytes = {};
        return 0;
    }
    std::uint64_t number = is_id ? first : first & (0xFFu >> length);
    for (std::size_t i = 1; i < length; ++i) number = number << 8 | std::uint8_t(bytes[i]);
    const bool is_unknown = !is_id && number == (std::uint64_t(1) << 7 * length) - 1;
    bytes.remove_prefix(length);
    return is_unknown ? UINT64_MAX : number;
}

/// Takes the next element off the front. One whose size is not known reaches up to the end.
WebmElement next_webm_element(std::string_view& elements)
{
    const std::uint64_t id = take_webm_number(elements, true);
    const std::uint64_t size = take_webm_number(elements, false);
    const WebmElement element{id, elements.substr(0, size)};
    elements.remove_prefix(element.content.size());
    return element;
}

std::string_view find_webm_element(std::string_view elements, std::uint64_t id)
{
    while (!elements.empty()) {
        const WebmElement element = next_webm_element(elements);
        if (element.id == id) return element.content;
        if (element.id == webm_cluster) break;
    }
    return {};
}

bool is_webm_without_duration(std::string_view bytes)
{
    if (next_webm_element(bytes).id != webm_header) return false;
    const std::string_view info = find_webm_element(find_webm_element(bytes, webm_segment), webm_info);
    const std::string_view duration = find_webm_element(info, webm_duration);
    return std::ranges::all_of(duration, [](char byte) { return byte == 0; });
}

/// Blanks the boxes within a part of the film, which is given by its place, and those within the boxes that
/// `path` leads to.
void hide_boxes(
    std::string& film, std::size_t begin, std::size_t size, std::span<const std::string_view> path)
{
    std::string_view boxes = std::string_view(film).substr(begin, size);
    while (!boxes.empty()) {
        const auto [type, content] = next_mp4_box(boxes);
        if (type.empty()) return;
        const std::size_t at = content.data() - film.data();
        if (!path.empty() && type == path.front()) hide_boxes(film, at, content.size(), path.subspan(1));
        if (type != "udta" && type != "meta") continue;
        film.replace(type.data() - film.data(), type.size(), "free");
        std::fill_n(film.begin() + at, content.size(), '\0');
    }
}

}

bool needs_repacking(std::string_view beginning)
{
    return is_webm_without_duration(beginning) || is_fragmented(beginning);
}

std::optional<std::string> repack_recording(const AppState& state, std::string_view bytes)
{
    if (!needs_repacking(bytes)) return std::nullopt;
    const bool is_webm = is_webm_without_duration(bytes);
    try {
        const auto tool = find_media_tools(state);
        if (!tool) return std::nullopt;
        const MediaWorkDir work = create_media_work_dir(state);
        const std::string extension = is_webm ? ".webm" : bytes.substr(8, 4) == "qt  " ? ".mov" : ".mp4";
        const std::filesystem::path input = work / ("recording" + extension),
                                    output = work / ("whole" + extension);
        write_file(input, bytes);
        std::vector<std::string> arguments = ffmpeg_base_args();
        arguments.insert(arguments.end(),
            {"-i", input, "-map", "0", "-c", "copy", "-movflags", "+faststart", "-y", output});
        run_ffmpeg(*tool, arguments);
        std::string whole = read_file(output);
        // Of a damaged file ffmpeg keeps what it can read, without a complaint.
        return whole.size() >= bytes.size() / 10 * 9 ? std::optional(std::move(whole)) : std::nullopt;
    } catch (const std::exception&) {
        return std::nullopt; // it plays as it came
    }
}

std::string_view type_of_recording(std::string_view bytes, std::string_view mime_type)
{
    if (mime_type != "video/webm" && mime_type != "video/mp4") return mime_type;
    bool has_sound = false, has_picture = false;
    std::string_view rest = bytes;
    const bool is_webm = next_webm_element(rest).id == webm_header;
    std::string_view tracks = is_webm ? find_webm_element(find_webm_element(bytes, webm_segment), webm_tracks)
                                      : find_mp4_box(bytes, "moov");
    while (!tracks.empty()) {
        const std::string_view type = is_webm
            ? find_webm_element(next_webm_element(tracks).content, webm_track_type)
            : find_mp4_box(find_mp4_box(next_mp4_box(tracks).content, "mdia"), "hdlr");
        has_sound |= type == "\2" || type.substr(0, 12).ends_with("soun");
        has_picture |= type == "\1" || type.substr(0, 12).ends_with("vide");
    }
    if (!has_sound || has_picture) return mime_type;
    return is_webm ? "audio/webm" : "audio/mp4";
}

void hide_origin(std::string& film)
{
    constexpr std::string_view path[] = {"moov", "trak"};
    hide_boxes(film, 0, film.size(), path);
}
