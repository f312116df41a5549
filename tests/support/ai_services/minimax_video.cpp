// MiniMax's videos: a slow pan over the first frame, or over a drawn picture, that ends in the last frame.

#include <cmath>
#include <cstdlib>

#include "base/hash.h"
#include "base/ids.h"
#include "file_store.h"
#include "image/decode.h"
#include "image/encode.h"
#include "pictures.h"
#include "protocols.h"
#include "store/files.h"

namespace {

std::string make_video(const Image& first, const Image& last, int seconds, double ratio)
{
    const auto folder = std::filesystem::temp_directory_path() / ("video-" + new_uuid());
    write_file_atomically(folder / "0.png", encode_png(first));
    write_file_atomically(folder / "1.png", encode_png(last));
    const int height = 2 * int(std::lround(std::sqrt(1280.0 * 720 / ratio) / 2));
    const std::string width = std::to_string(2 * std::lround(height * ratio / 2));
    const std::string size = width + ":" + std::to_string(height), duration = std::to_string(seconds);
    const std::string pan = "scale=" + size + ":force_original_aspect_ratio=increase,scale=iw*1.12:-2,crop="
        + size + ":(iw-ow)*t/" + duration + ":(ih-oh)/2,setsar=1,fps=24";
    const std::string still = " -loop 1 -t " + duration + " -i '" + folder.string();
    const std::string command = "ffmpeg -loglevel error" + still + "/0.png'" + still
        + "/1.png' -filter_complex '[0]" + pan + "[a];[1]" + pan + "[b];[a][b]xfade=duration=1:offset="
        + std::to_string(seconds - 1) + ",format=yuv420p' -t " + duration
        + " -preset veryfast -crf 26 -movflags +faststart '" + (folder / "video.mp4").string() + "'";
    const int failure = std::system(command.c_str());
    const std::string video = failure ? "" : read_file(folder / "video.mp4");
    std::filesystem::remove_all(folder);
    if (failure) throw InternalError("ffmpeg cannot make the video");
    return video;
}

double parse_ratio(const std::string& text, const Image& picture)
{
    const std::size_t colon = text.find(':');
    if (colon == std::string::npos) return double(picture.width()) / picture.height();
    return std::stod(text) / std::stod(text.substr(colon + 1));
}

http::Response order(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    std::string prompt;
    std::vector<Image> frames;
    for (const Json& item : order.at("content")) {
        if (item.contains("text")) prompt = item["text"];
        if (!item.contains("image_url")) continue;
        const std::string url = item["image_url"]["url"];
        frames.push_back(
            decode_image_limited(base64_decode(url.substr(url.find(',') + 1)).value(), large_pixel_cap));
    }
    if (frames.empty()) frames.push_back(draw_picture(prompt, {}));
    const std::string video = make_video(frames.front(), frames.back(), order.value("duration", 6),
        parse_ratio(get_json_str(order, "ratio"), frames.front()));
    return http::json(200,
        {{"task_id", start_task(state, store_result(state, "mp4", video), 3)},
            {"base_resp", {{"status_code", 0}, {"status_msg", "success"}}}});
}

http::Response query(AppState& state, const http::Request& request)
{
    const std::string url = find_task_result(state, request.path("id"));
    Json reply{{"task_id", request.path("id")}, {"status", url.empty() ? "Processing" : "Success"},
        {"base_resp", {{"status_code", 0}, {"status_msg", "success"}}}};
    if (!url.empty()) reply["video_url"] = url;
    return http::json(200, reply);
}

}

std::vector<http::Route> minimax_video()
{
    return {
        {"POST", "/v2/video_generation", order},
        {"GET", "/v2/query/video_generation/{id}", query},
        {"POST", "/api/minimax/v2/video_generation", order},
        {"GET", "/api/minimax/v2/query/video_generation/{id}", query},
    };
}
