/*
 * Turns two still pictures into one MP4 by letting ffmpeg work in a temporary folder: both go in
 * as PNG files, a shell command pans over each and fades from one to the other, and the bytes are
 * read back before the folder goes.
 */
#include "films.h"

#include <cmath>
#include <cstdlib>
#include <filesystem>

#include "base/error.h"
#include "base/ids.h"
#include "image/encode.h"
#include "store/files.h"

std::string make_film(const Image& first, const Image& last, int seconds, double ratio)
{
    const auto folder = std::filesystem::temp_directory_path() / ("video-" + new_uuid());
    write_file_atomically(folder / "0.png", encode_png(first));
    write_file_atomically(folder / "1.png", encode_png(last));
    // About 921600 pixels in the wanted shape, both sides even as yuv420p needs them. 16:9 gives
    // 1280x720, 1:1 gives 960x960.
    const int height = 2 * int(std::lround(std::sqrt(1280.0 * 720 / ratio) / 2));
    const std::string width = std::to_string(2 * std::lround(height * ratio / 2));
    const std::string size = width + ":" + std::to_string(height), duration = std::to_string(seconds);
    // Each picture is scaled once, not for every frame.
    const std::string pan = "scale=" + size + ":force_original_aspect_ratio=increase,scale=iw*1.12:-2,"
        + "format=yuv420p,loop=-1:1,setpts=N/24/TB,trim=duration=" + duration + ",crop=" + size
        + ":(iw-ow)*t/" + duration + ":(ih-oh)/2,setsar=1,fps=24";
    const std::string place = folder.string();
    // For 6 seconds the fade starts at 5. Both pans last 6, which would make 11 together, so -t
    // cuts the film at 6.
    const std::string command = "ffmpeg -loglevel error -i '" + place + "/0.png' -i '" + place
        + "/1.png' -filter_complex '[0]" + pan + "[a];[1]" + pan
        + "[b];[a][b]xfade=duration=1:offset=" + std::to_string(seconds - 1) + "' -t " + duration
        + " -preset veryfast -crf 26 -movflags +faststart '" + place + "/video.mp4'";
    const int failure = std::system(command.c_str());
    // The video must be read before the folder is removed, and the folder is removed before the
    // throw, so a failed run leaves no pictures behind.
    const std::string video = failure ? "" : read_file(folder / "video.mp4");
    std::filesystem::remove_all(folder);
    if (failure) throw InternalError("ffmpeg cannot make the video");
    return video;
}
