#include "media/poster.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <unordered_map>

#include "base/describe_failure.h"
#include "image/decode.h"
#include "media/ffmpeg.h"
#include "media/tools.h"
#include "records/work_posters.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// Where to look for a frame, in this order. A place before the input is jumped to, all others are decoded up
/// to.
struct Attempt {
    const char* seconds;
    bool before_input;
};

constexpr Attempt attempts[]
    = {{"0.35", true}, {"0.35", false}, {"1.0", false}, {"0.08", false}, {"0", false}};
constexpr int most_at_once = 3; // ffmpeg uses several processors itself
constexpr const char* most_poster_bytes = "33554432";

/// One lock for each poster, so that it is made once.
class PosterLocks {
public:
    std::shared_ptr<std::mutex> get(const fs::path& poster)
    {
        const std::lock_guard lock(mutex_);
        auto& entry = entries_[poster.native()];
        if (!entry) entry = std::make_shared<std::mutex>();
        return entry;
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<std::mutex>> entries_;
};

struct FrameSlots {
    std::mutex mutex;
    std::condition_variable left;
    int taken = 0;
};

/// Lets a few films at a time have a frame taken; a canvas may show dozens. Throws ApiError when it is
/// cancelled before it is the film's turn.
class FrameSlot {
public:
    FrameSlot(const AppState& state, const std::function<bool()>& cancelled)
        : slots_(state.shared<FrameSlots>())
    {
        std::unique_lock lock(slots_.mutex);
        do {
            stop_if_cancelled(cancelled);
        } while (!slots_.left.wait_for(lock, 100ms, [&] { return slots_.taken < most_at_once; }));
        ++slots_.taken;
    }
    ~FrameSlot()
    {
        const std::lock_guard lock(slots_.mutex);
        --slots_.taken;
        slots_.left.notify_one();
    }
    FrameSlot(const FrameSlot&) = delete;
    FrameSlot& operator=(const FrameSlot&) = delete;

private:
    FrameSlots& slots_;
};

/// The file if it is a whole JPEG picture.
std::optional<std::string> read_poster(const fs::path& path)
{
    try {
        std::string bytes = read_file(path);
        if (!bytes.starts_with("\xFF\xD8")) return std::nullopt;
        check_image_decodes(bytes, large_pixel_cap);
        return bytes;
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

std::optional<std::string> take_frame(const fs::path& tool, const fs::path& video, const fs::path& output,
    const std::function<bool()>& cancelled)
{
    for (const auto& [seconds, before_input] : attempts) {
        std::vector<std::string> arguments = ffmpeg_base_args();
        const auto add
            = [&](std::initializer_list<std::string> more) { arguments.insert(arguments.end(), more); };
        if (before_input) add({"-ss", seconds});
        add({"-i", video});
        if (!before_input) add({"-ss", seconds});
        // With square pixels. Without "-update" a "%d" in the path is taken for the number of a picture.
        add({"-an", "-frames:v", "1", "-vf", "scale=iw*sar:ih", "-q:v", "5", "-fs", most_poster_bytes,
            "-update", "1", "-y", output});
        try {
            run_ffmpeg(tool, arguments, cancelled);
            if (auto poster = read_poster(output)) return poster;
        } catch (const ApiError&) {
            throw;
        } catch (const InternalError&) {
            // The next place may do.
        }
        std::error_code ignored;
        fs::remove(output, ignored);
    }
    return std::nullopt;
}

void keep_poster(const fs::path& path, std::string_view poster)
{
    try {
        write_file_atomically(path, poster);
    } catch (const InternalError&) {
        // It is made again next time.
    }
}

}

std::optional<std::string> extract_video_poster(
    AppState& state, const fs::path& video, MediaTools tools, const std::function<bool()>& cancelled)
{
    const std::string digest
        = describe_failure("视频无法读取", [&] { return state.shared<DigestTable>().digest(video); });
    const fs::path path = kept_frame_path(state, digest);
    const auto mutex = state.shared<PosterLocks>().get(path);
    const std::lock_guard lock(*mutex);
    if (auto poster = read_poster(path)) return poster;

    const auto tool
        = tools == MediaTools::required ? std::optional(ensure_media_tools(state)) : find_media_tools(state);
    if (!tool) return std::nullopt;
    const FrameSlot slot(state, cancelled);
    const MediaWorkDir work = create_media_work_dir(state);
    const auto poster = take_frame(*tool, video, work / "poster.jpg", cancelled);
    if (poster) keep_poster(path, *poster);
    return poster;
}
