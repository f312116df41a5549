#include "nodes/trim.h"

#include <cmath>

#include "base/describe_failure.h"
#include "base/number.h"
#include "media/colours.h"
#include "media/ffmpeg.h"
#include "media/tools.h"
#include "nodes/empty_clip.h"
#include "store/files.h"

namespace {

constexpr double latest_end = 86'400;
constexpr std::chrono::hours longest_cut(1);
/// Browsers play H.264 with 8 bits and halved colours only, which needs even sides.
constexpr const char* even_sides = "scale=ceil(iw/2)*2:ceil(ih/2)*2";
constexpr const char* browser_pixels = ",format=yuv420p";

double read_seconds(const Json& range, const char* key)
{
    const Json& value = get_json_member(range, key);
    return value.is_number() ? value.get<double>() : NAN;
}

std::string read_clip(const std::filesystem::path& path)
{
    const auto file = identify_file(path);
    // ffmpeg stops there without a complaint.
    if (file && file->size >= max_media_bytes) {
        throw InternalError("截取结果超过 512 MB，请缩短截取范围");
    }
    std::string clip = describe_failure("无法读取截取结果", [&] { return read_file(path); });
    if (is_empty_clip(clip)) throw InternalError("截取结果为空，请检查范围");
    return clip;
}

}

Json trim_media(AppState& state, const Json& canvas, const EditAssetFile& source, const Json& range,
    const std::function<bool()>& cancelled)
{
    const double start = read_seconds(range, "start"), end = read_seconds(range, "end");
    if (!(start >= 0 && end > start && end <= latest_end)) throw InternalError("截取范围无效");

    const auto tool = ensure_media_tools(state);
    const MediaWorkDir work = create_media_work_dir(state);
    const std::string input = work.copy_source(source, "无法准备媒体文件"), from = decimal_text(start),
                      length = decimal_text(end - start);
    const bool is_sound = get_json_str(source.record, "mimeType").starts_with("audio/");
    const std::string output = work / (is_sound ? "clip.wav" : "clip.mp4");
    std::vector<std::string> arguments = ffmpeg_base_args();
    const auto add
        = [&](std::initializer_list<std::string> more) { arguments.insert(arguments.end(), more); };
    if (is_sound) {
        // All of it is decoded up to the start: many sounds have no index to jump by.
        add({"-i", input, "-ss", from, "-t", length, "-vn", "-c:a", "pcm_s16le"});
    } else {
        // Jumps to the last whole picture before the start and drops the frames up to it.
        std::string picture = choose_colour_filters(tool, input, cancelled);
        const bool is_converted = !picture.empty();
        picture += even_sides;
        if (is_converted) picture += ":out_color_matrix=bt709";
        add({"-ss", from, "-i", input, "-t", length, "-vf", picture + browser_pixels, "-c:v", "libx264",
            "-preset", "veryfast", "-c:a", "aac", "-map_metadata", "-1", "-movflags", "+faststart"});
        if (is_converted) add({"-colorspace", "bt709"});
    }
    add({"-fs", std::to_string(max_media_bytes), "-y", output});
    run_ffmpeg(tool, arguments, cancelled, longest_cut);
    return save_edit_asset(state, canvas, read_clip(output), is_sound ? "audio/wav" : "video/mp4");
}
