#include "nodes/hdr_frame.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/number.h"
#include "media/colours.h"
#include "media/ffmpeg.h"
#include "media/tools.h"
#include "store/files.h"

namespace {

/// As long as a frame is shown, so that one begins in it.
constexpr double longest_frame = 0.1;

}

std::optional<std::string> take_hdr_frame(
    AppState& state, const EditAssetFile& film, const Json& time, const std::function<bool()>& cancelled)
{
    const double shown = time.is_number() ? time.get<double>() : NAN;
    if (!(shown >= 0)) throw ApiError(400, "视频时间无效");
    const auto tool = find_media_tools(state);
    if (!tool) return std::nullopt;
    const std::string colours = choose_colour_filters(*tool, film.path, cancelled);
    if (colours.empty()) return std::nullopt;

    // Each frame replaces the one before; the last one that has begun by then is shown.
    const MediaWorkDir work = create_media_work_dir(state);
    const std::filesystem::path output = work / "frame.png";
    const double from = std::max(0.0, shown - longest_frame);
    std::vector<std::string> arguments = ffmpeg_base_args();
    arguments.insert(arguments.end(),
        {"-ss", decimal_text(from), "-i", film.path, "-t", decimal_text(shown - from + 0.001), "-an", "-vf",
            colours + "scale=iw*sar:ih", "-update", "1", "-y", output});
    run_ffmpeg(*tool, arguments, cancelled);
    return identify_file(output) ? std::optional(read_file(output)) : std::nullopt;
}
