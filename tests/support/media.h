#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

#include "media/tools.h"
#include "support/bytes.h"
#include "support/folder.h"

namespace support {

inline void wait_for_media_tools(AppState& state)
{
    while (is_media_tools_download_active(state)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

inline void install_media_tools(AppState& state)
{
    start_media_tools_download(state);
    wait_for_media_tools(state);
}

/// A system without ffmpeg, as long as this lives.
class NoMediaTools {
public:
    explicit NoMediaTools(const AppState& state)
    {
        const auto manifest = state.data_root / "no-ffmpeg.json";
        put_file(manifest,
            R"({"release":"r","platform":"p","executable":"ffmpeg","url":"file:///nowhere/ffmpeg"})");
        setenv("LUMETRA_MEDIA_MANIFEST", manifest.c_str(), 1);
    }
    ~NoMediaTools() { unsetenv("LUMETRA_MEDIA_MANIFEST"); }
};

/// 16 bits, stereo, 44,100 Hz. Every second stays at one level.
inline std::string make_wav(const std::vector<std::int16_t>& levels)
{
    std::string data;
    for (const std::int16_t level : levels) {
        for (int i = 0; i < 2 * 44'100; ++i) data += little(std::uint16_t(level), 2);
    }
    return "RIFF" + little(data.size() + 36, 4) + "WAVEfmt " + little(16, 4) + little(1, 2) + little(2, 2)
        + little(44'100, 4) + little(176'400, 4) + little(4, 2) + little(16, 2) + "data"
        + little(data.size(), 4) + data;
}

/// The level in the middle of every second, behind whatever header the file has.
inline std::vector<std::int16_t> levels_of(const std::string& wav)
{
    const std::size_t data = wav.find("data") + 8;
    std::vector<std::int16_t> levels;
    for (std::size_t at = data + 88'200; at + 88'200 <= wav.size(); at += 176'400) {
        levels.push_back(std::int16_t(std::uint8_t(wav[at]) | std::uint8_t(wav[at + 1]) << 8));
    }
    return levels;
}

/// What ffmpeg makes of its arguments; the ending of `name` says which format.
inline std::string make_media(const std::string& arguments, const std::string& name)
{
    const TemporaryFolder folder;
    const std::string file = folder / name;
    const std::string command = "ffmpeg -v error " + arguments + " '" + file + "'";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("ffmpeg cannot make " + name);
    return file_text(file);
}

/// A video of small pictures with a tone.
inline std::string make_video(const std::string& seconds)
{
    return make_media("-f lavfi -i testsrc=s=64x48:r=25:d=" + seconds + " -f lavfi -i sine=d=" + seconds
            + " -c:v libx264 -c:a aac",
        "video.mp4");
}

}
