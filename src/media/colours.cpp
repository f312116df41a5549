#include "media/colours.h"

#include <algorithm>

#include "base/text.h"
#include "media/ffmpeg.h"

std::string choose_colour_filters(const std::filesystem::path& tool, const std::filesystem::path& film,
    const std::function<bool()>& cancelled)
{
    const std::string description = describe_media(tool, film, cancelled);
    const auto lines = split(description, '\n');
    const auto picture = std::ranges::find_if(lines, [](std::string_view line) {
        return line.find("Stream #") != line.npos && line.find(" Video: ") != line.npos;
    });
    if (picture == lines.end() || !contains_any(*picture, {"arib-std-b67", "smpte2084"})) return {};
    return "zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=709,tonemap=clip,zscale=t=709:m=709:r=tv,";
}
