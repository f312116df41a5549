#include "canvas/video_poster.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <unordered_set>

#include "base/error.h"
#include "media/tools.h"
#include "records/work_posters.h"

namespace {

using namespace std::chrono_literals;

/// The videos whose posters are being made or were tried in this run: a player asks for each film in many
/// parts.
struct PreparedPosters {
    std::mutex mutex;
    std::unordered_set<std::string> videos;
};

/// False when the tools have not come in time.
bool wait_for_tools(const AppState& state, const std::stop_token& stop)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any never;
    const auto end = std::chrono::steady_clock::now() + 900s;
    while (is_media_tools_download_active(state)) {
        never.wait_for(lock, stop, 250ms, [] { return false; });
        if (stop.stop_requested() || std::chrono::steady_clock::now() >= end) return false;
    }
    return true;
}

/// False when the tools are missing.
bool make_poster(AppState& state, const std::filesystem::path& video, const std::stop_token& stop)
{
    const auto cancelled = [&] { return stop.stop_requested(); };
    try {
        take_video_poster(state, video, MediaTools::required, cancelled);
        return true;
    } catch (const ApiError& error) {
        if (error.code() != error_code::media_tools_required) return true;
        return is_media_tools_download_active(state) && wait_for_tools(state, stop)
            && take_video_poster(state, video, MediaTools::if_installed, cancelled);
    }
}

}

std::optional<std::string> take_video_poster(AppState& state, const std::filesystem::path& video,
    MediaTools tools, const std::function<bool()>& cancelled)
{
    auto poster = with_shown_errors([&] { return extract_video_poster(state, video, tools, cancelled); });
    if (!poster) return std::nullopt;
    try {
        save_video_poster_asset(state, video, *poster);
    } catch (const InternalError&) {
        // The poster is as good without its place in the history.
    }
    return poster;
}

void prepare_video_poster(AppState& state, const std::filesystem::path& video)
{
    auto& prepared = state.shared<PreparedPosters>();
    {
        const std::lock_guard lock(prepared.mutex);
        if (!prepared.videos.insert(video.native()).second) return;
    }
    const auto forget = [&prepared, video] {
        const std::lock_guard lock(prepared.mutex);
        prepared.videos.erase(video.native());
    };
    const bool started = state.background.start([&state, video, forget](const std::stop_token& stop) {
        try {
            if (!make_poster(state, video, stop)) forget();
        } catch (const std::exception&) {
            // Whoever asks for the thumbnail learns what is wrong.
        }
    });
    if (!started) forget();
}
