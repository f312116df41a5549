#include "media/avif.h"

#include "media/ffmpeg.h"
#include "media/tools.h"
#include "store/files.h"

bool is_avif(std::string_view bytes)
{
    return bytes.size() > 12 && (bytes.substr(4, 8) == "ftypavif" || bytes.substr(4, 8) == "ftypavis");
}

std::string convert_avif(AppState& state, std::string_view bytes)
{
    const std::filesystem::path tool = ensure_media_tools(state);
    const MediaWorkDir work = create_media_work_dir(state);
    const std::filesystem::path input = work / "picture.avif", output = work / "picture.png";
    write_file(input, bytes);
    std::vector<std::string> arguments = ffmpeg_base_args();
    arguments.insert(
        arguments.end(), {"-i", input, "-frames:v", "1", "-pix_fmt", "rgb24", "-update", "1", "-y", output});
    run_ffmpeg(tool, arguments);
    return read_file(output);
}
