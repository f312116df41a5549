// The program cannot fetch media tools yet, so everything that needs them behaves as on a machine without
// any.

#include "base/error.h"
#include "media/audio_edit.h"
#include "media/poster.h"
#include "media/tools.h"

namespace {

CodedApiError tools_required()
{
    return {503, "首次使用正在下载音视频工具，请等待下载完成后重试；可在媒体工具中查看进度",
        error_code::media_tools_required};
}

}

bool is_media_tools_download_active(AppState&)
{
    return false;
}

std::optional<std::string> extract_video_poster(AppState&, const std::filesystem::path&, MediaTools tools)
{
    if (tools == MediaTools::required) throw tools_required();
    return std::nullopt;
}

RenderedAudio render_audio_edit(AppState&, const Json&, const AudioEditRequest&)
{
    throw tools_required();
}
